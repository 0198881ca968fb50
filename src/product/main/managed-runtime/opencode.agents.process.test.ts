/** The runtime itself, which `npm run test:agents` brings. Everywhere else its stand-in runs. */
import { execFileSync, spawn } from 'node:child_process';
import { openAsBlob, readFileSync, realpathSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { MANAGED_AGENT_RUNTIME_ORIGIN } from '#contracts/shared/product/managed-runtime.ts';
import { temporaryFolder } from '#core/main/filesystem/testing/temporary-folder.ts';
import { createLineRewriter } from '#core/main/plugin-host/transfers/http/streams/line-rewriter.ts';
import { isProcessAlive } from '#core/main/platform/process/process-alive.ts';
import { startModelServer } from '#test/agents/model-server.ts';
import { createManagedRuntimeManager } from './manager.ts';
import { routeManagedRuntime } from './routes.ts';
import { packRuntime, RUNTIME_RELEASE, startRequest, startRuntimeHost } from './testing.ts';

/**
 * The folder that holds the real executable. Without it the test is skipped, which is why
 * `install` may take it as given.
 */
const tools = process.env['VORN_AGENT_TOOLS'];
/**
 * The two ids, joined by a null character, form the key under which the host files the runtime.
 */
const owner = { ownerId: 'window', pluginId: 'agents' };

/**
 * Packs the runtime found on this machine and installs it through the real manager, so that
 * unpacking, the manifest and the file mode are exercised too.
 */
async function install() {
  const { file, catalogue } = packRuntime(path.dirname(path.dirname(realpathSync(path.join(tools!, 'opencode')))));
  const folder = temporaryFolder();
  const catalogPath = path.join(folder, 'catalog.json');
  writeFileSync(catalogPath, JSON.stringify(catalogue));
  const manager = await createManagedRuntimeManager({
    catalogPath,
    storeRoot: path.join(folder, 'store'),
    platform: process.platform,
    arch: process.arch,
    release: RUNTIME_RELEASE,
    // The archive is served from disk in place of the registry, with a new stream for each
    // request.
    fetch: async () => new Response((await openAsBlob(file)).stream()),
  });
  return await manager.ensureOpenCode(() => {});
}

test.skipIf(tools === undefined)(
  'the runtime works in a project, shows its session, and ends',
  { timeout: 240_000 },
  async () => {
    const identity = await install();
    const project = temporaryFolder();
    const model = await startModelServer();
    onTestFinished(() => model.close());
    const { host } = startRuntimeHost({ identity: () => Promise.resolve(identity) });
    // The document names only a variable for the key. The value comes from the callback given to
    // `start`, so the key itself never stands in the configuration.
    const config = {
      model: 'local/small',
      provider: {
        local: {
          npm: '@ai-sdk/openai-compatible',
          options: { baseURL: `${model.url}/v1`, apiKey: '{env:VORN_MODEL_API_KEY}' },
          models: { small: { name: 'Small' } },
        },
      },
    };
    await host.start(owner, startRequest({ config }), () => 'key-of-the-model');
    const { child } = host.runtimes.get('window\0agents')!;

    const lease = host.bindLeaseDirectory(owner, 'lease', project);
    // Sends a request as a window would: the public address is routed to the runtime's own, the
    // route's headers are added, and the answer is rewritten before it is read. `prepare` has to
    // finish before the request goes out.
    async function ask(method: string, address: string, body?: object) {
      const route = routeManagedRuntime(host, owner, method, MANAGED_AGENT_RUNTIME_ORIGIN + address);
      await route.prepare(new AbortController().signal);
      const headers = { ...route.headers, 'content-type': 'application/json' };
      const answer = await fetch(route.url, { method, headers, ...(body && { body: JSON.stringify(body) }) });
      const text = await answer.text();
      // The text stands on both sides so that a wrong status shows the runtime's answer in the
      // failure message.
      expect([answer.status, text]).toEqual([200, text]);
      return JSON.parse(route.rewrite(text)) as Record<string, never>;
    }
    expect(await ask('GET', '/provider')).toMatchObject({ models: [{ id: 'local/small', label: 'Small' }] });
    const { id } = await ask('POST', `/session?directory=${lease}`, {});
    // The script for the model's turns. The shell command leaves a process in the background and
    // notes its pid, which later shows whether stopping reaches grandchildren. The last text
    // splits the key over three pieces, so that no single piece contains it whole.
    model.next(
      { tool: 'write', input: { filePath: path.join(project, 'tide.txt'), content: 'high\n' } },
      { tool: 'bash', input: { command: 'sleep 1000 >/dev/null 2>&1 & echo $! > pid', description: 'Waits' } },
      { text: ['The tide is hi', 'gh. key-of', '-the-mo', 'del'], pauseMs: 100 },
    );
    // Opened before the message is sent, or the first events of the turn would be missed.
    const stream = routeManagedRuntime(host, owner, 'GET', `${MANAGED_AGENT_RUNTIME_ORIGIN}/event?directory=${lease}`);
    const events = await fetch(stream.url, { headers: stream.headers });
    const lines = createLineRewriter(stream.rewrite);
    let told = '';
    const listening = events
      .body!.pipeThrough(new TextDecoderStream())
      .pipeTo(new WritableStream({ write: (text) => void (told += lines.push(text)) }));
    // Stopping the runtime breaks this stream, and without a handler that rejection would fail the
    // run.
    listening.catch(() => {});
    await ask('POST', `/session/${id}/message?directory=${lease}`, {
      parts: [{ type: 'text', text: 'Write down the tide.' }],
    });
    expect(readFileSync(path.join(project, 'tide.txt'), 'utf8')).toBe('high\n');
    await vi.waitFor(() => expect(told).toContain('"session.idle"'), 60_000);
    // The dot does not cross line breaks, so each match stays within one event line. The joined
    // pieces must read as a single text with the key replaced.
    const pieces = told.matchAll(/"message\.part\.delta".*"delta":"(.*)"/g);
    expect(Array.from(pieces, ([, text]) => text).join('')).toBe('The tide is high. [redacted]');
    // The middle piece of the key must not slip through in any other event either.
    expect(told).not.toContain('-the-mo');
    const view = host.consumeRunToken(host.present(owner, { sessionId: String(id) }))!;
    // An empty home keeps the person's own settings out of the terminal's view.
    const env = { ...view.env, HOME: temporaryFolder(), TERM: 'xterm-256color', PATH: process.env['PATH'] };
    // `script` supplies a pseudo-terminal, which a full-screen program needs in order to draw, and
    // its recording is thrown away.
    const terminal = spawn('script', ['-qec', [view.command, ...view.args].join(' '), '/dev/null'], { env });
    let shown = '';
    terminal.stdout.on('data', (chunk: Buffer) => (shown += chunk.toString()));
    await vi.waitFor(() => expect(shown).toContain('The tide is high'), 60_000);
    terminal.kill();

    const pids = [child!.pid!, Number(readFileSync(path.join(project, 'pid'), 'utf8'))];
    // Both must be alive first, or their absence after the stop would prove nothing.
    expect(pids.map(isProcessAlive)).toEqual([true, true]);
    await host.stop(owner);
    await vi.waitFor(() => expect(pids.filter(isProcessAlive)).toEqual([]), 10_000);
    // Looks for further processes started from the installed folder, whose pids the test does not
    // know.
    const commands = (): string => execFileSync('ps', ['axo', 'args'], { encoding: 'utf8' });
    await vi.waitFor(() => expect(commands()).not.toContain(identity.root), 10_000);
  },
);
