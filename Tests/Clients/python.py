"""What a Python program meets first."""
import datetime
import decimal
import os
import re
import uuid

import pyodbc

SERVER = dict(re.findall(r"(\w+)='(.*)'", open(os.environ["TEST_SERVER"]).read()))


def connect(**keywords):
    settings = {"Driver": "Quelta MySQL", "Server": SERVER["host"], "Port": SERVER["port"], "UID": SERVER["user"],
                "PWD": SERVER["password"], "Database": "test"} | keywords
    return pyodbc.connect(";".join(f"{name}={value}" for name, value in settings.items()))


def failure(action):
    try:
        action()
    except pyodbc.Error as error:
        return " ".join(error.args)
    raise AssertionError("no error")


connection = connect()
cursor = connection.cursor()
cursor.execute("CREATE OR REPLACE TABLE python (a INT, b VARCHAR(50), c DECIMAL(10,2), d DATETIME(6), e BLOB, f DOUBLE)")
row = (1, "é😀 'x' \\", decimal.Decimal("12.34"), datetime.datetime(2024, 2, 29, 1, 2, 3, 456789), b"\x00\xff'", 0.1)
nulls = (2, None, None, None, None, None)
cursor.executemany("INSERT INTO python VALUES (?, ?, ?, ?, ?, ?)", [row, nulls])
connection.commit()
cursor.execute("DELETE FROM python")
assert cursor.rowcount == 2
connection.rollback()
found = [tuple(found) for found in connect().execute("SELECT * FROM python ORDER BY a")]
assert found == [row, nulls], found

# Every type that Python has for a value, one by one and in arrays.
cursor.execute("CREATE OR REPLACE TABLE types (a BIGINT, b DOUBLE, c DECIMAL(30,10), d VARCHAR(3000), e VARBINARY(100),"
               " f DATE, g TIME, h DATETIME(6), i TINYINT, j BIT(1), k VARCHAR(36))")
rows = [(-2**63, 1 / 7, decimal.Decimal("-12345.6789"), "é😀\0\\'", b"\\'\xff\0", datetime.date(1000, 2, 3),
         datetime.time(23, 59, 59), datetime.datetime(1999, 12, 31, 23, 59, 59, 999999), True, True,
         "0123ABCD-0123-4567-89AB-0123456789AB"),
        (0, -1e300, decimal.Decimal("1e5"), "", b"", datetime.date(9999, 12, 31), datetime.time(0),
         datetime.datetime(2024, 1, 1), False, False, ""),
        (None,) * 11]
sent = [row[:-1] + (uuid.UUID(row[-1]) if row[-1] else row[-1],) for row in rows]
for cursor.fast_executemany in False, True:
    cursor.execute("DELETE FROM types")
    cursor.executemany("INSERT INTO types VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)", sent)
    found = [tuple(found) for found in cursor.execute("SELECT * FROM types ORDER BY a IS NULL, a")]
    assert found == rows, found

cursor.executemany("INSERT INTO python (a, b) VALUES (?, ?)", [(i, f"text {i}") for i in range(1000)])
found = cursor.execute("SELECT COUNT(*), MAX(b) FROM python WHERE b LIKE 'text%'").fetchone()
assert tuple(found) == (1000, "text 999"), found

# Arrays are sized by what the driver says of their parameters, or by what the program knows better.
cursor.execute("CREATE OR REPLACE TABLE types (a LONGTEXT, b DECIMAL(60,30))")
rows = [("x" * 5000, decimal.Decimal("0.000123456789012345678901234567"))] * 2
assert "truncation" in failure(lambda: cursor.executemany("INSERT INTO types VALUES (?, ?)", rows))
cursor.setinputsizes([(pyodbc.SQL_WVARCHAR, 5000, 0), None])
cursor.executemany("INSERT INTO types VALUES (?, ?)", rows)
assert [tuple(found) for found in cursor.execute("SELECT * FROM types")] == rows

assert "SELEC 1" in failure(lambda: cursor.execute("SELEC 1"))
assert "Access denied" in failure(lambda: connect(PWD="wrong"))
assert "Unknown host" in failure(lambda: connect(Server="no-such-host.invalid"))
assert "Connection refused" in failure(lambda: connect(Port=1))
failure(lambda: cursor.execute("KILL CONNECTION_ID()"))
assert "MySQL server" in failure(lambda: cursor.execute("SELECT 1"))
connection.close()
connect(Database="test").execute("DROP TABLE python, types")
