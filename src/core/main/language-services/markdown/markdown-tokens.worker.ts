import { parentPort } from 'node:worker_threads';
import MarkdownIt from 'markdown-it';
import { projectMarkdownTokens } from './tokens.ts';

const parser = new MarkdownIt({ html: true });

/** Its closing line would make a heading of the lines above it. */
const FRONT_MATTER = /^---[ \t]*\r?\n[^]*?\n(?:---|\.\.\.)[ \t]*(?=\r?\n|$)/;

parentPort?.on('message', (text: string) => {
  const body = text.replace(FRONT_MATTER, (matter) => matter.replaceAll(/[^\n]/g, ''));
  parentPort?.postMessage(projectMarkdownTokens(parser.parse(body, {})));
});
