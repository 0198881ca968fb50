import type { ConfiguredDebugAdapter } from '#contracts/shared/settings/snapshot.ts';

export const JS_DEBUG_ADAPTER_ID = 'js-debug';
/** The same program as js-debug; it serves launches of a browser. */
export const BROWSER_DEBUG_ADAPTER_ID = 'js-debug-browser';

/** Stands in an adapter's arguments for the loopback port on which it shall listen. */
export const PORT_PLACEHOLDER = '${port}';

function adapter(
  id: string,
  label: string,
  [command, ...args]: readonly [string, ...string[]],
  transport: ConfiguredDebugAdapter['transport'],
  extensions: readonly string[],
): ConfiguredDebugAdapter {
  return { id, label, command, args, transport, extensions, enabled: true };
}

const JS_DEBUG = ['js-debug', PORT_PLACEHOLDER, '127.0.0.1'] as const;
const SCRIPTS = ['js', 'mjs', 'cjs', 'jsx', 'ts', 'mts', 'cts', 'tsx'];
const NATIVE_SOURCES = ['c', 'cc', 'cpp', 'cxx', 'h', 'hpp', 'rs'];

/** Each has the shape in which a program on the search path is taken instead of the one that ships. */
export const DEFAULT_DEBUG_ADAPTERS: readonly ConfiguredDebugAdapter[] = [
  adapter(JS_DEBUG_ADAPTER_ID, 'Node.js (js-debug)', JS_DEBUG, 'tcp', SCRIPTS),
  adapter(BROWSER_DEBUG_ADAPTER_ID, 'Chrome, Edge (js-debug)', JS_DEBUG, 'tcp', []),
  adapter('debugpy', 'Python (debugpy)', ['python3', '-m', 'debugpy.adapter'], 'stdio', ['py']),
  adapter('delve', 'Go (delve)', ['dlv', 'dap', `--listen=127.0.0.1:${PORT_PLACEHOLDER}`], 'tcp', ['go']),
  adapter('codelldb', 'C, C++, Rust (CodeLLDB)', ['codelldb', '--port', PORT_PLACEHOLDER], 'tcp', NATIVE_SOURCES),
  adapter('netcoredbg', '.NET (netcoredbg)', ['netcoredbg', '--interpreter=vscode'], 'stdio', [
    'cs',
    'fs',
    'vb',
    'dll',
  ]),
  adapter('java-debug', 'Java (java-debug)', ['java-debug'], 'tcp', ['java', 'kt', 'kts']),
  adapter('vscode-php-debug', 'PHP (Xdebug)', ['php-debug-adapter'], 'stdio', ['php']),
];
