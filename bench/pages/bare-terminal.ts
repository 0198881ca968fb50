import { Terminal } from '@xterm/xterm';
import '@xterm/xterm/css/xterm.css';

/**
 * Nothing but the emulator, joined with a program by a socket that is told what was parsed. Its first message is the
 * size; the next program gets a new page.
 */
const socket = new WebSocket(`ws://${location.host}`);
socket.onclose = () => location.reload();
socket.addEventListener(
  'message',
  ({ data }: MessageEvent<string>) => {
    const [cols = 0, rows = 0] = data.split('x').map(Number);
    const term = new Terminal({ cols, rows, scrollback: 10_000 });
    term.open(document.body);
    term.onData((input) => socket.send(`i${input}`));
    socket.onmessage = ({ data: output }: MessageEvent<string>) =>
      term.write(output, () => socket.send(`a${output.length}`));
  },
  { once: true },
);
