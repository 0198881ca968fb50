// A tool that does what its first argument says.
import { readFileSync } from 'node:fs';

const [verb, value] = process.argv.slice(2);
const verbs = {
  serve: () =>
    process.stdin.once('data', () => console.log(JSON.stringify({ id: 1, result: { pid: process.pid } }))).resume(),
  cat: () => process.stdin.pipe(process.stdout),
  where: () => console.log(`${process.cwd()}/src/a.c and ${process.cwd()} and /opt/other/b.c`),
  facts: () => console.log(JSON.stringify({ value, home: process.env.HOME, length: process.env.TOKEN?.length ?? 0 })),
  file: () => console.log(JSON.stringify({ value, length: readFileSync(value).length })),
  // Writes the token in two parts, 50 ms apart, so a reader that looks for it in single chunks
  // finds it in neither.
  leak() {
    process.stdout.write(`token ${process.env.TOKEN.slice(0, 10)}`);
    setTimeout(() => console.log(process.env.TOKEN.slice(10)), 50);
  },
  // The text has four bytes, so the value is the size of the output: 8000 gives 2000 lines. A
  // remainder is dropped.
  flood: () => process.stdout.write('x y\n'.repeat(Number(value) / 4)),
  sleep: () => setInterval(() => console.log(process.pid), 20),
  contexts: () => console.log('{"Name":"default","Secret":"hidden"}\n{"Name":"b"}'),
};
verbs[verb]();
