-- A cube over the database of sales.sql: its facts, and the two tables that describe it (docs/cubes.md).
CREATE VIEW Sales AS
SELECT Region, Customers.Id AS CustomerId, Name, Product, strftime('%Y', Ordered) AS Year,
       'Q' || ((strftime('%m', Ordered) + 2) / 3) AS Quarter, Quantity, Quantity * Price AS Amount
FROM Orders JOIN Customers ON Customers.Id = CustomerId;

CREATE TABLE cube_levels (cube TEXT, dimension TEXT, position INTEGER, key_column TEXT, caption_column TEXT);
INSERT INTO cube_levels VALUES
    ('Sales', 'Customer', 1, 'Region', NULL), ('Sales', 'Customer', 2, 'CustomerId', 'Name'),
    ('Sales', 'Product', 1, 'Product', NULL),
    ('Sales', 'Time', 1, 'Year', NULL), ('Sales', 'Time', 2, 'Quarter', NULL);

CREATE TABLE cube_measures (cube TEXT, name TEXT, value_column TEXT);
INSERT INTO cube_measures VALUES ('Sales', 'Amount', 'Amount'), ('Sales', 'Quantity', 'Quantity');
