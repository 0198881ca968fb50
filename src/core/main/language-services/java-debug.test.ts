/*
 * Runs main class resolution and the start of the debug server against a fake client, which
 * answers each command from a table. The tests go through the object that `javaDebuggingThrough`
 * returns, so the choice of the server, the request and the checks of its answer run together.
 */
import { expect, test } from 'vitest';
import { javaDebuggingThrough } from './java-debug.ts';
import type { JavaDebugPorts } from './manager.ts';

/**
 * Two candidates, so that a choice without a source file is ambiguous.
 */
const MAINS = [
  { mainClass: 'app.First', projectName: 'app', filePath: '/w/First.java' },
  { mainClass: 'app.Second', projectName: null, filePath: '/w/Second.java' },
];
const { signal } = new AbortController();

function javaWith(answers: Record<string, unknown>, enabled = true) {
  // Given answers replace the defaults. A command without an entry answers undefined.
  const all: Record<string, unknown> = { resolveMainClass: MAINS, resolveClasspath: [[], ['/w/bin']], ...answers };
  const request = (_method: string, { command }: { command: string }) => ({
    promise: Promise.resolve(all[command.replace('vscode.java.', '')]),
    cancel() {},
  });
  // The client has no `closed`, which reads as undefined and so as still open.
  const ports = { isCurrent: () => true, configs: () => [{ id: 'jdtls', enabled }], client: async () => ({ request }) };
  return javaDebuggingThrough(async () => ports as unknown as JavaDebugPorts);
}

test('the source file picks among the main classes; whatever is unclear or unsafe is refused', async () => {
  const second = { mainClass: 'app.Second', classPaths: ['/w/bin'], modulePaths: [] };
  expect(await javaWith({}).metadata('/w', '/w/Second.java', undefined)).toEqual(second);
  // In turn: two candidates and no source, a class name with a space, a relative class path, and
  // no paths at all.
  for (const refused of [
    () => javaWith({}).metadata('/w', undefined, undefined),
    () => javaWith({}).metadata('/w', undefined, { mainClass: 'two words' }),
    () => javaWith({ resolveClasspath: [[], ['bin']] }).metadata('/w', '/w/First.java', undefined),
    () => javaWith({ resolveClasspath: [[], []] }).metadata('/w', '/w/First.java', undefined),
  ]) {
    await expect(refused()).rejects.toThrow('could not resolve one runnable main class');
  }
});

test('the debug server needs an enabled jdtls that answers a port', async () => {
  expect(await javaWith({ startDebugSession: 5005 }).startServer('/w', signal)).toBe(5005);
  await expect(javaWith({}, false).startServer('/w', signal)).rejects.toThrow('Enable the Java');
  // Just outside the range of 1 to 65535 on both sides, and a port given as text.
  for (const port of [0, 65_536, '5005']) {
    await expect(javaWith({ startDebugSession: port }).startServer('/w', signal)).rejects.toThrow(
      'invalid Java debug server port',
    );
  }
});
