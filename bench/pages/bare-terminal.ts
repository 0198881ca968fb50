import { Terminal } from '@xterm/xterm';
import '@xterm/xterm/css/xterm.css';

/** Nothing but the emulator, joined with a program by a socket that is told what was parsed. */
async function join(address: string, cols: number, rows: number): Promise<void> {
  const term = new Terminal({ cols, rows, scrollback: 10_000 });
  term.open(document.body);
  const socket = new WebSocket(address);
  socket.onmessage = ({ data }: MessageEvent<string>) => term.write(data, () => socket.send(`a${data.length}`));
  term.onData((input) => socket.send(`i${input}`));
  await new Promise((resolve) => socket.addEventListener('open', resolve, { once: true }));
}

Object.assign(window, { actions: { join } });
