#!/usr/bin/python3
"""A web server with a tunnel script, for tests and benchmarks:

    tunnel.py [CERTIFICATE KEY]

It listens on free ports of 127.0.0.1, prints a line with the http port, the https port (0 without a certificate), a
user name and a password, and serves until its standard input ends. It relays to this machine only, which it alone
also knows as tunnel.invalid, so that no test passes by going around it.

Words in the URL's path choose its manners, as in /digest/chunked/tunnel.php:
    basic, digest     it asks for that login
    chunked, close    answers end with their last chunk, or with the connection; otherwise they have a length
    impatient         it gives a relay up after 2 seconds without a request, and a read after 0.2 without bytes
    deaf              it refuses keep-alives
/relays answers with the number of those that are open.
"""
import base64
import hashlib
import itertools
import os
import re
import secrets
import select
import socket
import ssl
import sys
import threading
import time
from http.server import BaseHTTPRequestHandler, ThreadingHTTPServer
from urllib.parse import parse_qsl, urlsplit

USER, PASSWORD, REALM, NONCE = "tester", secrets.token_hex(12), "tunnel", secrets.token_hex(12)
relays = {}  # by their number
numbers = itertools.count(1)


class Relay:
    def __init__(self, name, host, port, patience):
        if host not in ("127.0.0.1", "localhost", "tunnel.invalid"):
            raise OSError(f"no way to {host}")
        self.socket = socket.create_connection(("127.0.0.1", port))
        self.socket.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
        self.name, self.number, self.patience = name, next(numbers), patience
        self.last_request = time.monotonic()
        self.closed = threading.Event()
        relays[self.number] = self

    def run(self):
        while not self.closed.wait(self.last_request + self.patience - time.monotonic()):
            if time.monotonic() >= self.last_request + self.patience:
                self.close()

    def close(self):
        relays.pop(self.number, None)
        self.closed.set()
        try:
            self.socket.shutdown(socket.SHUT_RDWR)
        except OSError:
            pass

    def has_bytes(self, seconds):
        poll = select.poll()
        poll.register(self.socket, select.POLLIN)
        return bool(poll.poll(seconds * 1000))


class Script(BaseHTTPRequestHandler):
    protocol_version = "HTTP/1.1"
    disable_nagle_algorithm = True
    wbufsize = -1

    def do_GET(self):
        url = urlsplit(self.path)
        self.manners = url.path.split("/")
        body = self.rfile.read(int(self.headers.get("Content-Length", 0)))
        if url.path == "/relays":
            self.answer(200, b"%d" % len(relays))
        elif challenge := self.challenge():
            self.answer(401, b"Who are you?", challenge)
        else:
            try:
                words = b"OK:" + self.act(dict(parse_qsl(url.query)), body)
            except (OSError, LookupError, ValueError) as error:
                words = b"ER:" + str(error).encode()
            self.answer(200, words)

    do_POST = do_GET

    def act(self, query, body):
        impatient = "impatient" in self.manners
        action = query["a"]
        if action == "c":
            Relay(query["id"], query["s"], int(query["p"]), 2 if impatient else 600).run()
            return b""
        if action == "t":
            for relay in list(relays.values()):
                if relay.name == query["id"]:
                    return b"%d\n%d\n" % (relay.number, relay.patience)
            raise LookupError("not yet")

        relay = relays.get(int(query["port"]))
        if not relay or (action == "l" and "deaf" in self.manners):
            raise LookupError("no such relay")
        relay.last_request = time.monotonic()
        if action == "w":
            relay.socket.sendall(body)
        elif action == "r" and relay.has_bytes(0.2 if impatient else 600):
            return relay.socket.recv(4 << 20)
        elif action == "s" and not relay.has_bytes(0.1):
            raise LookupError("not yet")
        elif action == "x":
            relay.close()
        return b""

    def challenge(self):
        """What to ask of a client that has not logged in."""
        given = self.headers.get("Authorization", "")
        if "basic" in self.manners and given != "Basic " + base64.b64encode(f"{USER}:{PASSWORD}".encode()).decode():
            return f'Basic realm="{REALM}"'
        if "digest" in self.manners and not self.has_digest(dict(re.findall(r'(\w+)="?([^",]*)', given))):
            return f'Digest realm="{REALM}", qop="auth,auth-int", algorithm=SHA-256, nonce="{NONCE}", opaque="o"'
        return None

    def has_digest(self, fields):
        def digest(*parts):
            return hashlib.sha256(":".join(parts).encode()).hexdigest()

        response = digest(digest(USER, REALM, PASSWORD), NONCE, fields.get("nc", ""), fields.get("cnonce", ""), "auth",
                          digest(self.command, self.path))
        wanted = {"username": USER, "uri": self.path, "algorithm": "SHA-256", "opaque": "o", "response": response}
        return wanted.items() <= fields.items()

    def answer(self, status, body, challenge=None):
        self.send_response(status)
        if challenge:
            self.send_header("WWW-Authenticate", challenge)
        if "chunked" in self.manners:
            self.send_header("Transfer-Encoding", "chunked")
            chunks = [body[:2]] + [body[at:at + 50000] for at in range(2, len(body), 50000)] + [b""]
            body = b"".join(b"%x\r\n%s\r\n" % (len(chunk), chunk) for chunk in chunks)
        elif "close" in self.manners:
            self.send_header("Connection", "close")
        else:
            self.send_header("Content-Length", len(body))
        self.end_headers()
        self.wfile.write(body)
        if "close" in self.manners and isinstance(self.connection, ssl.SSLSocket):
            self.wfile.flush()
            self.connection.unwrap()  # without a goodbye, the end of the connection may be anybody's work

    def log_message(self, *_):
        pass


class Server(ThreadingHTTPServer):
    request_queue_size = 128

    def handle_error(self, request, client_address):
        if not isinstance(sys.exc_info()[1], OSError):  # clients leave when they please
            super().handle_error(request, client_address)


def serve(certificate=None, key=None):
    server = Server(("127.0.0.1", 0), Script)
    if certificate:
        context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
        context.load_cert_chain(certificate, key)
        server.socket = context.wrap_socket(server.socket, server_side=True, do_handshake_on_connect=False)
    threading.Thread(target=server.serve_forever, daemon=True).start()
    return server.server_port


print(serve(), serve(*sys.argv[1:]) if sys.argv[1:] else 0, USER, PASSWORD, flush=True)
sys.stdin.read()
os._exit(0)
