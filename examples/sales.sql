-- A small wholesaler's customers, and two years of their orders.
-- For sqlite3, which also writes the rows for a server:
--     sqlite3 sales.db -cmd ".mode insert Orders" "SELECT * FROM Orders"
CREATE TABLE Customers (
    Id INTEGER PRIMARY KEY, Name VARCHAR(40), Region VARCHAR(20), Street VARCHAR(40), Town VARCHAR(40));
INSERT INTO Customers VALUES
    (1, 'Harbour & Pine', 'Americas', '48 Wharf Street', 'Portland, ME 04101, USA'),
    (2, 'Maple Street Market', 'Americas', '310 Maple Street', 'Burlington, VT 05401, USA'),
    (3, 'Café São Bento', 'Americas', 'Rua das Flores 112', '01016-030 São Paulo, Brazil'),
    (4, 'Northern Lights Foods', 'Americas', '77 Whyte Avenue', 'Edmonton, AB T6E 1Y9, Canada'),
    (5, '株式会社さくら食品', 'Asia Pacific', '2-14-3 Tsukiji, Chuo-ku', 'Tokyo 104-0045, Japan'),
    (6, 'Kowhai Provisions', 'Asia Pacific', '19 Cuba Street', 'Wellington 6011, New Zealand'),
    (7, 'Lion City Traders', 'Asia Pacific', '23 Tras Street', 'Singapore 078974'),
    (8, 'Müller & Söhne', 'Europe', 'Lange Gasse 8', '86152 Augsburg, Germany'),
    (9, 'Épicerie du Marais', 'Europe', '14 rue de Turenne', '75004 Paris, France'),
    (10, 'Αφοί Παπαδόπουλοι', 'Europe', 'Athinas 31', '105 54 Athens, Greece'),
    (11, 'Thistle Fine Foods', 'Europe', '5 Broughton Place', 'Edinburgh EH1 3RT, UK');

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
