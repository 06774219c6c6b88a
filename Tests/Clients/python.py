"""What a Python program meets first."""
import datetime
import decimal
import os
import re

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

cursor.fast_executemany = True
cursor.executemany("INSERT INTO python (a, b) VALUES (?, ?)", [(i, f"text {i}") for i in range(1000)])
found = cursor.execute("SELECT COUNT(*), MAX(b) FROM python WHERE b LIKE 'text%'").fetchone()
assert tuple(found) == (1000, "text 999"), found

assert "SELEC 1" in failure(lambda: cursor.execute("SELEC 1"))
assert "Access denied" in failure(lambda: connect(PWD="wrong"))
assert "Unknown host" in failure(lambda: connect(Server="no-such-host.invalid"))
assert "Connection refused" in failure(lambda: connect(Port=1))
failure(lambda: cursor.execute("KILL CONNECTION_ID()"))
assert "MySQL server" in failure(lambda: cursor.execute("SELECT 1"))
connection.close()
connect(Database="test").execute("DROP TABLE python")
