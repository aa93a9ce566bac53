-- A small wholesaler's customers, and two years of their orders.
CREATE TABLE Customers (Id INTEGER PRIMARY KEY, Name VARCHAR(40), Region VARCHAR(20));
INSERT INTO Customers VALUES
    (1, 'Harbour & Pine', 'Americas'),
    (2, 'Maple Street Market', 'Americas'),
    (3, 'Café São Bento', 'Americas'),
    (4, 'Northern Lights Foods', 'Americas'),
    (5, '株式会社さくら食品', 'Asia Pacific'),
    (6, 'Kowhai Provisions', 'Asia Pacific'),
    (7, 'Lion City Traders', 'Asia Pacific'),
    (8, 'Müller & Söhne', 'Europe'),
    (9, 'Épicerie du Marais', 'Europe'),
    (10, 'Αφοί Παπαδόπουλοι', 'Europe'),
    (11, 'Thistle Fine Foods', 'Europe');

CREATE TABLE Orders (
    Id INTEGER PRIMARY KEY, CustomerId INTEGER, Ordered DATE, Product VARCHAR(40), Quantity INTEGER,
    Price DECIMAL(8,2));
WITH RECURSIVE
    Products(Id, Name, Price) AS (VALUES
        (0, 'Arabica beans, 5 kg', 84.50), (1, 'Assam tea, 2 kg', 46.20), (2, 'Cocoa powder, 10 kg', 112.00),
        (3, 'Olive oil, 5 l', 58.75), (4, 'Sea salt, 25 kg', 19.90), (5, 'Vanilla pods, 250 g', 139.00),
        (6, 'Wildflower honey, 6 kg', 71.40)),
    Draws(Id, Seed) AS (
        SELECT 1, 20011 UNION ALL SELECT Id + 1, Seed * 16807 % 2147483647 FROM Draws WHERE Id < 140)
INSERT INTO Orders
SELECT 10000 + Draws.Id, Seed % 11 + 1, date('2024-01-03', '+' || (Draws.Id * 5) || ' days'), Name,
       Seed / 77 % 60 + 2, Price
FROM Draws JOIN Products ON Products.Id = Seed / 11 % 7;
