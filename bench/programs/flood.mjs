// flood.mjs FILE RESULT - writes a file to its terminal, as a build does, and asks the emulator for an answer all the
// while. An answer comes when everything before the question is drawn, and takes both ways of a key press and its echo.
import { spawn } from 'node:child_process';
import { renameSync, writeFileSync } from 'node:fs';

const QUESTION = '\u001B[5n';
const ANSWER = '\u001B[0n';
const PAUSE_MS = 20;

const [file, result] = process.argv.slice(2);
const { stdin, stdout } = process;

/** Answers how long the emulator took. */
const ask = () =>
  new Promise((resolve) => {
    const start = performance.now();
    let answer = '';
    const listen = (data) => {
      answer += data;
      if (!answer.includes(ANSWER)) return;
      stdin.off('data', listen);
      resolve(performance.now() - start);
    };
    stdin.on('data', listen);
    stdout.write(QUESTION);
  });

stdin.setRawMode(true);
stdin.setEncoding('latin1');
await ask();
const start = performance.now();
let isOver = false;
const writer = spawn('cat', [file], { stdio: ['ignore', 'inherit', 'inherit'] });
writer.once('exit', () => (isOver = true));
const answers = [];
while (!isOver) {
  answers.push(await ask());
  await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
}
await ask();
const duration = performance.now() - start;
stdin.setRawMode(false);
writeFileSync(`${result}.part`, JSON.stringify({ duration, answers, cols: stdout.columns, rows: stdout.rows }));
renameSync(`${result}.part`, result);
process.exit();
