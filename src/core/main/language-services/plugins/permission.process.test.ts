/*
 * Runs the whole host with an installed plugin and checks that its language server and its debug
 * adapter start only with a granted service permission, and end when the permission or the plugin
 * is taken away. `withPlugin` writes the package and its sidecars to disk before it switches the
 * plugin on, and hands the tests a `decide` that answers the permission question. The second test
 * learns the server's process id from a hover answer, so it watches the real process.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { t } from '#contracts/shared/i18n/translation.ts';
import { writeFiles } from '#test/driver/fixture.ts';
import { startDebugHost } from '../../developer/debug/testing/debug-host.ts';
import { PATIENCE } from '../../developer/debug/testing/patience.ts';
import { placePlugin, quiescingWindow } from '../../plugin-host/manager/testing.ts';
import { removePrivateTree } from '../../plugin-host/packages/admission/cache/storage/private-tree.ts';
import { scriptedServer } from '../testing/scripted-setting.ts';

const ADAPTER = new URL('../../developer/debug/testing/scripted-adapter.ts', import.meta.url);
const REFUSAL = () => t('lspErrors.pluginNotAllowed', { plugin: 'tide' });

/** The whole host with an installed plugin that brings a server and an adapter, and is switched on. */
async function withPlugin(capabilities: readonly string[]) {
  const window = await startDebugHost({});
  const { api, host, page, shell } = window;
  const row = (sidecar: string) => ({ id: 'tide', start: { sidecar }, transport: 'stdio' });
  placePlugin(host.userDataDirectory, 'tide', {
    capabilities,
    sidecars: ['server', 'adapter'].map((id) => ({ id, entry: `sidecars/${id}.mjs`, transport: 'framed-stdio' })),
    contributes: {
      commands: [{ id: 'run', title: 'Run' }],
      languages: [{ id: 'tide', name: 'Tide', extensions: ['td'] }],
      languageServers: [{ ...row('server'), languages: ['tide'] }],
      debugAdapters: [row('adapter')],
    },
  });
  // The arguments are a server module and its script. The sidecar wrapper sets `process.argv[2]`
  // before the import, so the server finds the script where a command line would have put it.
  const [server, script] = scriptedServer('').args;
  writeFiles(join(host.userDataDirectory, 'plugins/tide/sidecars'), {
    'server.mjs': `process.argv[2] = '${script}'; await import('${server}');`,
    'adapter.mjs': `await import('${ADAPTER.href}');`,
  });
  const cache = join(host.userDataDirectory, 'plugin-package-cache');
  // Registered before the plugin is switched on, so a failure there is still tidied up. The host
  // quits first, while its package cache is still in place.
  onTestFinished(async () => {
    await window.quit();
    removePrivateTree(cache);
  });
  shell.answers.messageBox = () => 0;
  quiescingWindow(page);
  await api.pluginsSetEnabled('tide', true);
  await api.pluginsRuntimeList();
  async function decide(decision: 'grant' | 'deny'): Promise<void> {
    // Read afresh for each decision, so a grant and a later denial each name the digest and
    // generation of their own moment.
    const { packageDigest, generation } = (await api.pluginsPermissions('tide'))!;
    expect(await api.pluginsPermissionDecide('tide', 'service', decision, packageDigest, generation)).toBe('saved');
  }
  return { ...window, decide, document: window.documentOf('a.td', 'ebb') };
}

// `test.each` spreads an inner array into arguments, so the list of capabilities needs a second
// pair of brackets to arrive as one argument.
test.each([[[]], [['service']]])(
  'a plugin that declares %j and was granted nothing starts no program',
  { timeout: 120_000 },
  async (declared) => {
    const { api, document, start } = await withPlugin(declared);
    // The refusal comes inside a resolved answer here, whereas a debug start rejects with it.
    expect(JSON.stringify(await api.lspOpen(document))).toContain(REFUSAL());
    await expect(start({ type: 'tide' })).rejects.toThrow(REFUSAL());
  },
);

test.each(['denied', 'switched off'])(
  'its server and its debug session end when it is %s',
  { timeout: 120_000 },
  async (how) => {
    const { api, decide, document, start, ended } = await withPlugin(['service']);
    await decide('grant');
    await api.pluginsRuntimeList();
    await api.lspOpen(document);
    const answer = await api.lspRequest({
      method: 'textDocument/hover',
      document,
      position: { line: 0, character: 0 },
    });
    const pid = Number(/"pid":(\d+)/.exec(JSON.stringify(answer))![1]);
    const sessionId = await start({ type: 'tide' });

    await (how === 'denied' ? decide('deny') : api.pluginsSetEnabled('tide', false));
    // On Linux this directory is there as long as the process is.
    await expect.poll(() => existsSync(`/proc/${pid}`), PATIENCE).toBe(false);
    await ended(sessionId);
  },
);
