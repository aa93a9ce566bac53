-- Tables that the sample reports need in addition to those of the demo.
CREATE TABLE Notes (Product VARCHAR(40), Note TEXT);
INSERT INTO Notes SELECT DISTINCT Product,
    'Packed at the source and shipped in sealed crates.' ||
    iif(length(Product) % 2, ' Keep cool and dry, away from strong smells, and use within twelve months of the date on the lid.', '')
FROM Orders;

CREATE TABLE Ledger (Id INTEGER PRIMARY KEY, Account VARCHAR(20), Booked DATE, Entry VARCHAR(30), Amount MONEY);
WITH RECURSIVE Numbers(N) AS (SELECT 1 UNION ALL SELECT N + 1 FROM Numbers WHERE N < 150)
INSERT INTO Ledger
SELECT N, CASE WHEN N % 15 = 0 THEN 'Petty cash' WHEN N % 2 THEN 'Bank' ELSE 'Receivables' END,
       date('2025-01-01', '+' || (2 * N) || ' days'), 'Voucher ' || (7000 + N), (N * 7919 % 900 - 350) + N % 4 * 0.25
FROM Numbers;

CREATE TABLE Staff (Id INTEGER PRIMARY KEY, Boss INTEGER, Name VARCHAR(30), Salary MONEY);
INSERT INTO Staff VALUES
    (1, 4, 'Ada Okafor', 610), (2, 7, 'Ben Lindqvist', 420), (3, 1, 'Chloé Martin', 380), (4, NULL, 'Dara Singh', 990),
    (5, 1, 'Emil Novak', 395), (6, 5, 'Fay Whitlock', 270), (7, 4, 'Gus Moreau', 640), (8, 7, 'Hana Sato', 450);

CREATE TABLE Goods (Id INTEGER PRIMARY KEY, Arabic VARCHAR(60), Japanese VARCHAR(60), Stock INTEGER);
INSERT INTO Goods VALUES
    (1, 'قهوة عربية محمصة', '焙煎したアラビカ種のコーヒー豆', 120), (2, 'شاي أسود', 'アッサム紅茶', 45),
    (3, 'زيت الزيتون البكر', 'エクストラバージンオリーブオイル、五リットル入りの缶', 310), (4, 'عسل', '蜂蜜', 8);
