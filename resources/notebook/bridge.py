"""Stands between the host and one notebook kernel: a request on each line of the input, an answer on each of the output.

The end of the input ends the kernel, with all that its cells have started.
"""
import collections
import json
import os
import queue
import sys
import threading
import time
import uuid

from kernels import LocalKernel, Refusal, RemoteKernel

# The host ends a session whose line passes 512 KiB.
OUTPUT_BYTES = 128 * 1024
# Escaped, a character takes up to twelve bytes.
PIECE_CHARS = OUTPUT_BYTES // 12
PAGE_BYTES = 256 * 1024
KEPT_BYTES = 16 * 1024 * 1024
START_SECONDS = 60
INSPECT_SECONDS = 30
POLL_SECONDS = 0.2
OUTPUT_TYPES = {"stream", "display_data", "update_display_data", "execute_result", "error", "clear_output"}

with open(os.path.join(os.path.dirname(__file__), "inspection.py"), encoding="utf-8") as file:
    INSPECTION = file.read()

writing = threading.Lock()


def say(message):
    with writing:
        sys.stdout.write(json.dumps(message) + "\n")
        sys.stdout.flush()


def pieces(output):
    """What a cell prints comes in any length. Nothing of it is lost for being long."""
    text = output.get("text")
    if output["type"] != "stream" or not isinstance(text, str):
        return [fitted(output)]
    return [{**output, "text": text[start : start + PIECE_CHARS]} for start in range(0, len(text), PIECE_CHARS)]


def fitted(output):
    """An output that is too large keeps the beginning of its text, and says so."""
    try:
        if len(json.dumps(output, allow_nan=False)) <= OUTPUT_BYTES:
            return output
    except ValueError:
        pass
    text = output.get("text") or output.get("evalue") or output.get("data", {}).get("text/plain", "")
    return {"executionId": output["executionId"], "type": output["type"], "text": str(text)[:PIECE_CHARS], "truncated": True}


class Notebook:
    def __init__(self):
        self.kernel = LocalKernel(self.hear)
        self.started = False
        self.changed = threading.Condition()
        self.running = set()
        self.private = {}
        self.outputs = collections.deque()
        self.kept_bytes = 0
        self.first = 0
        self.read_up_to = 0

    def hear(self, kind, parent, content):
        """Runs on the kernel's own thread."""
        is_idle = kind == "status" and content.get("execution_state") == "idle"
        with self.changed:
            if parent in self.private:
                self.private[parent]["done"] |= is_idle
                if kind == "stream" and content.get("name") == "stdout":
                    self.private[parent]["text"] += content.get("text", "")
            elif kind in OUTPUT_TYPES:
                for piece in pieces({**content, "executionId": parent, "type": kind}):
                    self.keep(piece)
            elif is_idle and parent in self.running:
                self.running.discard(parent)
                self.keep({"executionId": parent, "type": "done"})
            self.changed.notify_all()

    def keep(self, output):
        size = len(json.dumps(output))
        self.outputs.append((size, output))
        self.kept_bytes += size
        while self.kept_bytes > KEPT_BYTES:
            self.drop_oldest()

    def drop_oldest(self):
        self.kept_bytes -= self.outputs.popleft()[0]
        self.first += 1

    def ask(self, kind, content, seconds):
        """Answers what the kernel printed for a request of our own, or None when it took too long."""
        identity = uuid.uuid4().hex
        heard = {"done": False, "text": ""}
        with self.changed:
            self.private[identity] = heard
        self.kernel.send(identity, kind, content)
        with self.changed:
            self.changed.wait_for(lambda: heard["done"], seconds)
            del self.private[identity]
        return heard["text"] if heard["done"] else None

    def await_kernel(self):
        self.abandon_cells()
        deadline = time.monotonic() + START_SECONDS
        while self.ask("kernel_info_request", {}, 0.3) is None:
            if time.monotonic() > deadline or not self.kernel.is_alive():
                raise Refusal("notebook_kernel_start_failed")
        self.started = True

    def abandon_cells(self):
        with self.changed:
            while self.running:
                self.keep({"executionId": self.running.pop(), "type": "aborted"})

    def require_kernel(self):
        if not self.started:
            raise Refusal("notebook_not_started")
        if not self.kernel.is_alive():
            raise Refusal("notebook_kernel_dead")

    def discover(self, request):
        return self.kernel.discover()

    def start(self, request):
        if not self.started:
            self.kernel.start(request.get("kernel"))
            self.await_kernel()

    def restart(self, request):
        if not self.started:
            raise Refusal("notebook_not_started")
        self.kernel.restart()
        self.await_kernel()

    def reconnect(self, request):
        if not self.started:
            raise Refusal("notebook_not_started")
        # What a running cell printed meanwhile is lost, and its end may have been.
        if self.kernel.reconnect():
            self.abandon_cells()
        self.require_kernel()

    def interrupt(self, request):
        self.require_kernel()
        self.kernel.interrupt()

    def execute(self, request):
        self.require_kernel()
        identity = uuid.uuid4().hex
        with self.changed:
            self.running.add(identity)
        self.kernel.send(identity, "execute_request", execution(request.get("source", ""), silent=False))
        return {"executionId": identity}

    def poll(self, request):
        """The outputs from `offset` on, or from where the last poll ended. Those before it are forgotten."""
        offset = request.get("offset", self.read_up_to)
        alive = self.started and self.kernel.is_alive()
        if not alive:
            self.abandon_cells()
        with self.changed:
            while self.outputs and self.first < offset:
                self.drop_oldest()
            self.changed.wait_for(lambda: self.outputs or not self.running, POLL_SECONDS)
            page, size = [], 0
            for length, output in self.outputs:
                size += length
                if size > PAGE_BYTES or len(page) == 500:
                    break
                page.append(output)
            self.read_up_to = self.first + len(page)
            return {
                "outputs": page,
                "next": self.read_up_to,
                "dropped": max(0, self.first - offset),
                "more": len(page) < len(self.outputs),
                "busy": bool(self.running),
                "alive": alive,
            }

    def inspect(self, question, request):
        self.require_kernel()
        if self.running:
            raise Refusal("notebook_busy")
        asked = {"question": question, "name": request.get("variable"), "offset": request.get("offset", 0)}
        # In a namespace of its own, so that the notebook's stays as it is. A name is only ever looked up.
        code = "__import__('builtins').exec(%r, {'asked': %r, 'names': __import__('builtins').globals()})" % (INSPECTION, asked)
        printed = self.ask("execute_request", execution(code, silent=True), INSPECT_SECONDS)
        try:
            answer = json.loads(printed.rpartition("\0")[2])
        except (AttributeError, ValueError):
            raise Refusal("notebook_inspection_failed") from None
        if "code" in answer:
            raise Refusal(str(answer["code"]))
        return answer

    def variables(self, request):
        return self.inspect("variables", request)

    def table(self, request):
        return self.inspect("table", request)


def execution(code, silent):
    return {"code": code, "silent": silent, "store_history": not silent, "allow_stdin": False, "stop_on_error": False}


def read_requests(notebook, requests):
    """On a thread of its own, so that the end of the input is heard whatever the notebook waits for."""
    try:
        for line in sys.stdin.buffer:
            request = json.loads(line)
            if "remote" in request:
                notebook.kernel = RemoteKernel(notebook.hear, request["remote"], lambda value: say({"sequence": 0, "value": value}))
            else:
                requests.put(request)
    finally:
        try:
            notebook.kernel.end()
        finally:
            os._exit(0)


def main():
    notebook, requests = Notebook(), queue.Queue()
    operations = {"discover", "start", "execute", "poll", "interrupt", "restart", "reconnect", "variables", "table"}
    threading.Thread(target=read_requests, args=(notebook, requests), daemon=True).start()
    while True:
        request = requests.get()
        try:
            if request["operation"] not in operations:
                raise Refusal("notebook_failed")
            answer = {"ok": True, "value": getattr(notebook, request["operation"])(request)}
        except Refusal as refusal:
            answer = {"ok": False, "code": str(refusal)}
        except Exception:
            # Its text may name a path, or a token.
            answer = {"ok": False, "code": "notebook_failed"}
        say({"sequence": request["sequence"], **answer})


main()
