/*
 * Starts the application's host for a test and returns it with helpers that talk to it through the
 * window's API. Worker files, the application path and the network are arranged before the window
 * opens; settings and listeners follow. Diagnostics and install progress collect in arrays that
 * keep growing during the test, and `problems` reads the newest matching event from them. Call it
 * inside a running test, because the spies are restored through `onTestFinished`.
 */
import { mkdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, vi } from 'vitest';
import type { LspInstallProgress } from '#contracts/shared/lsp/install-progress.ts';
import type { LspMethod } from '#contracts/shared/lsp/methods.ts';
import type {
  LspDiagnostic,
  LspDiagnosticsEvent,
  LspDocument,
  LspRequestParams,
} from '#contracts/shared/lsp/records.ts';
import type { ConfiguredLanguageServer } from '#contracts/shared/settings/snapshot.ts';
import { standardLanguageId } from '#core/shared/lsp/language-ids.ts';
import { bundled } from '#test/bundled.ts';
import { APPLICATION, writeFiles } from '#test/driver/fixture.ts';
import { apiOf, startTestHost } from '../../bootstrap/testing.ts';

/**
 * The keys become file names under `host/workers`, and the sources are resolved relative to this
 * module.
 */
const WORKERS = {
  'protocol-json': '../protocol/protocol-json.worker.ts',
  'markdown-tokens': '../markdown/markdown-tokens.worker.ts',
  'process-exec': '../../platform/process/thread/process-exec.worker.ts',
  'plugin-package-publisher': '../../plugin-host/packages/admission/runtime/plugin-package-publisher.worker.ts',
};

/**
 * The whole host, offline, with a window on an awkwardly named project that it reaches through a
 * link. Without servers it has the default ones.
 */
export async function startLanguageHost(
  servers?: readonly ConfiguredLanguageServer[],
  ...product: Parameters<typeof startTestHost>
) {
  const started = await startTestHost(...product);
  const { shell, host } = started;
  // The two names hold a space, an accent and characters that URIs or patterns treat specially, so
  // a mistake in escaping shows up. They differ, so a path also tells whether it was resolved
  // through the link.
  const realFolder = join(started.folder, 'w é(1)+@');
  const folder = join(started.folder, 'link é(1)+@');
  mkdirSync(realFolder);
  // The target must exist by now. 'junction' matters on Windows alone, where it spares the test
  // the rights that a symbolic link can need.
  symlinkSync(realFolder, folder, 'junction');
  // Each worker file is a single import of the bundled source.
  for (const [name, source] of Object.entries(WORKERS))
    writeFiles(host.built, {
      [`host/workers/${name}.js`]: `import '${bundled(new URL(source, import.meta.url)).href}';`,
    });
  // The original is bound before it is replaced; otherwise the fallback for other names would call
  // the replacement again without end.
  const getPath = shell.getPath.bind(shell);
  shell.getPath = (name) => (name === 'app' ? APPLICATION : getPath(name));
  // A request through the global `fetch` fails at once, unless a test gives the returned spy
  // another behaviour.
  const fetch = vi.spyOn(globalThis, 'fetch').mockRejectedValue(new Error('offline'));
  const quiet = vi.spyOn(console, 'info').mockImplementation(() => {});
  onTestFinished(() => [fetch, quiet].forEach((spy) => spy.mockRestore()));

  const page = started.openWindow(folder);
  const api = apiOf(page);
  // An empty list counts as given and is sent too; only leaving the argument out keeps the default
  // servers. Project code is allowed here only together with a given list.
  if (servers) await api.patchSettings({ languageServers: servers, allowProjectCode: true });
  const events: LspDiagnosticsEvent[] = [];
  const states: LspInstallProgress[] = [];
  api.onLspDiagnostics((event) => events.push(event));
  api.onLspInstallProgress((state) => states.push(state));

  // The path goes through the link, not the real folder. A file of unknown language gets an empty
  // language id.
  const documentOf = (name: string, text: string): LspDocument => {
    const filePath = join(folder, name);
    return { filePath, languageId: standardLanguageId(filePath) ?? '', text, workspaceFolders: [folder] };
  };
  return {
    ...started,
    page,
    api,
    folder,
    realFolder,
    fetch,
    events,
    states,
    documentOf,
    /** Writes the file and opens it. */
    async open(name: string, text: string): Promise<LspDocument> {
      // The file is on disk before the host hears of it, so a server that reads the project finds
      // the same text.
      writeFiles(folder, { [name]: text });
      const document = documentOf(name, text);
      expect(await api.lspOpen(document)).toEqual({ ok: true, value: null });
      return document;
    },
    /** The answer to a request without text, which must succeed. */
    async ask<T = any>(document: LspDocument, method: LspMethod, rest: Partial<LspRequestParams> = {}): Promise<T> {
      // `rest` comes last, so a caller can replace the document or the unchanged mark as well as
      // add parameters.
      const params = { method, document: { ...document, text: '' }, documentUnchanged: true, ...rest };
      const answer = await api.lspRequest(params);
      // The code is put on the error so that a test can match it without depending on translated
      // words.
      if (!answer.ok) throw Object.assign(new Error(answer.error), { code: answer.code });
      return answer.value as T;
    },
    /** What the window holds for a file from one provider; nothing before its first event. */
    problems: ({ filePath }: LspDocument, capability = 'diagnostics'): readonly LspDiagnostic[] | undefined =>
      events.findLast((event) => event.filePath === filePath && event.capability === capability)?.diagnostics,
  };
}

/**
 * Derived from the function, so a helper added to its result appears here by itself.
 */
export type LanguageHost = Awaited<ReturnType<typeof startLanguageHost>>;
