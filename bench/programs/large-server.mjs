// Answers every request with 256 MiB. Its output is its port.
import { createServer } from 'node:http';
import { Readable } from 'node:stream';

const piece = Buffer.alloc(1024 * 1024, 'tide\n');
const pieces = Array.from({ length: 256 }, () => piece);

const server = createServer((_request, response) => {
  response.setHeader('content-length', pieces.length * piece.length);
  Readable.from(pieces).pipe(response);
});
server.listen(0, '127.0.0.1', () => console.log(server.address().port));
