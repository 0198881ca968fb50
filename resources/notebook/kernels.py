"""A kernel on this machine, and one on a notebook server. Each tells what it hears to `hear(kind, parent, content)`."""
import asyncio
import importlib.util
import json
import os
import signal
import socket
import subprocess
import sys
import threading
import uuid

from jupyter_client import KernelManager
from jupyter_client.kernelspec import KernelSpec, KernelSpecManager, NoSuchKernel
from tornado import httpclient, netutil, websocket

SELECTED = "python3"


class Refusal(Exception):
    """Its text is the code that the plugin gets."""


class SelectedPython(KernelSpecManager):
    """The default kernel is this very Python, whatever has been registered under its name."""

    def get_kernel_spec(self, name):
        if name != SELECTED:
            return super().get_kernel_spec(name)
        argv = [sys.executable, os.path.join(os.path.dirname(os.path.abspath(__file__)), "kernel.py"), "-f", "{connection_file}"]
        return KernelSpec(argv=argv, display_name="Python %d.%d" % sys.version_info[:2], language="python")


class LocalKernel:
    def __init__(self, hear):
        self.hear = hear
        self.specs = SelectedPython()
        self.manager = None
        self.name = SELECTED
        self.life = threading.RLock()

    def discover(self):
        kernels = []
        for name in [SELECTED, *sorted(set(self.specs.find_kernel_specs()) - {SELECTED})]:
            spec = self.specs.get_kernel_spec(name)
            kernels.append({"name": name, "displayName": spec.display_name, "language": spec.language})
        return {"kernels": kernels}

    def start(self, name):
        self.name = name or SELECTED
        if self.name == SELECTED and not importlib.util.find_spec("ipykernel"):
            raise Refusal("notebook_install_ipykernel_in_selected_python")
        with self.life:
            self.end()
            manager = KernelManager(kernel_name=self.name, kernel_spec_manager=self.specs)
            try:
                # Else what a cell's own programs print would land among our lines.
                manager.start_kernel(stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)
            except NoSuchKernel:
                raise Refusal("notebook_kernel_unknown") from None
            self.manager, self.process, self.shell = manager, manager.provisioner.process, manager.connect_shell()
        threading.Thread(target=self.listen, args=(manager, manager.connect_iopub()), daemon=True).start()

    def listen(self, manager, channel):
        session = manager.session.clone()
        while self.manager is manager:
            if channel.poll(500):
                message = session.recv(channel)[1]
                self.hear(message["msg_type"], message["parent_header"].get("msg_id"), message["content"])
        channel.close(linger=0)

    def send(self, identity, kind, content):
        # All that replies say is published too.
        while self.shell.poll(0):
            self.shell.recv_multipart()
        session = self.manager.session
        session.send(self.shell, session.msg(kind, content, header={**session.msg_header(kind), "msg_id": identity}))

    def is_alive(self):
        return self.manager is not None and self.process.poll() is None

    def interrupt(self):
        self.manager.interrupt_kernel()

    def restart(self):
        self.shell.close(linger=0)
        self.start(self.name)

    def reconnect(self):
        return False

    def end(self):
        with self.life:
            manager, self.manager = self.manager, None
            if manager is None:
                return
            if os.name == "nt":
                taskkill = os.path.join(os.environ["SystemRoot"], "System32", "taskkill.exe")
                subprocess.run([taskkill, "/T", "/F", "/PID", str(self.process.pid)], capture_output=True, check=False)
            else:
                try:
                    # The kernel leads a group of its own, in which its cells' programs run.
                    os.killpg(self.process.pid, signal.SIGKILL)
                except (ProcessLookupError, PermissionError):
                    pass
            self.process.wait()
            manager.cleanup_connection_file()


class PinnedResolver(netutil.Resolver):
    """The server's name was resolved and judged once. It is not asked for again."""

    address = None

    async def resolve(self, host, port, family=socket.AF_UNSPEC):
        return [(socket.AF_INET6 if ":" in self.address else socket.AF_INET, (self.address, port))]


class RemoteKernel:
    def __init__(self, hear, remote, report):
        self.hear, self.report = hear, report
        self.url, self.headers = remote["url"].rstrip("/") + "/api/", remote["headers"]
        self.path = self.channel = None
        self.session = uuid.uuid4().hex
        PinnedResolver.address = remote["address"]
        netutil.Resolver.configure(PinnedResolver)
        self.loop = asyncio.new_event_loop()
        threading.Thread(target=self.loop.run_forever, daemon=True).start()

    def run(self, work):
        return asyncio.run_coroutine_threadsafe(work, self.loop).result()

    def request(self, url, seconds=30, **options):
        return httpclient.HTTPRequest(url, headers=dict(self.headers), follow_redirects=False, request_timeout=seconds, **options)

    def call(self, method, path, body=None, seconds=30):
        async def fetch():
            text = json.dumps(body or {}) if method == "POST" else None
            return await httpclient.AsyncHTTPClient().fetch(self.request(self.url + path, seconds, method=method, body=text))

        try:
            return self.run(fetch())
        except httpclient.HTTPClientError as error:
            raise Refusal("notebook_remote_denied" if error.code in (401, 403) else "notebook_remote_failed") from None
        except OSError:
            raise Refusal("notebook_remote_unreachable") from None

    def discover(self):
        specs = json.loads(self.call("GET", "kernelspecs").body)["kernelspecs"]
        rows = [(name, entry["spec"]) for name, entry in specs.items()]
        return {"kernels": [{"name": name, "displayName": spec["display_name"], "language": spec["language"]} for name, spec in rows]}

    def start(self, name):
        if self.path is None:
            started = json.loads(self.call("POST", "kernels", {"name": name} if name else None).body)
            self.path = "kernels/%s" % uuid.UUID(started["id"])
            self.report({"remoteStarted": True})
        self.reconnect()

    async def listen(self, channel):
        while (text := await channel.read_message()) is not None:
            message = json.loads(text) if isinstance(text, str) else {}
            if message.get("channel") == "iopub":
                self.hear(message["header"]["msg_type"], message["parent_header"].get("msg_id"), message["content"])
        if self.channel is channel:
            self.channel = None

    def reconnect(self):
        """Answers whether there was no connection."""

        async def connect():
            address = "ws" + self.url[len("http") :] + self.path + "/channels?session_id=" + self.session
            self.channel = await websocket.websocket_connect(self.request(address), max_message_size=64 * 1024 * 1024)
            self.listener = asyncio.ensure_future(self.listen(self.channel))

        if self.channel is not None:
            return False
        self.run(connect())
        return True

    def send(self, identity, kind, content):
        header = {"msg_id": identity, "msg_type": kind, "session": self.session, "username": "", "version": "5.3"}
        message = {"channel": "shell", "header": header, "parent_header": {}, "metadata": {}, "content": content}

        async def write():
            await self.channel.write_message(json.dumps(message))

        self.run(write())

    def is_alive(self):
        return self.channel is not None

    def interrupt(self):
        self.call("POST", self.path + "/interrupt")

    def restart(self):
        self.call("POST", self.path + "/restart")
        self.reconnect()

    def end(self):
        if self.path is None:
            return
        try:
            closed = self.call("DELETE", self.path, seconds=2.5).code == 204
        except Refusal:
            closed = False
        self.report({"remoteClosed": closed})
