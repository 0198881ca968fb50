import { SAMPLE_DIGEST, SAMPLE_SLOT } from '../../views/testing.ts';
import type { PluginContributions } from '../manifest.ts';

/** One valid row of every kind that goes into the workbench. It names the sidecar "tool" and the profile "native". */
export const SAMPLE_CONTRIBUTIONS = {
  commands: [{ id: 'sample.run', title: { key: 'run.title', fallback: 'Run' } }],
  locales: { en: 'locales/en.json', ru: 'locales/ru.json' },
  views: [
    {
      id: 'editor',
      title: { en: 'Query', ru: 'Запрос' },
      surface: 'tab',
      instances: 'multiple',
      paramsSchema: { type: 'object', properties: { name: { type: 'string' } } },
      maxInstances: 4,
      documentSlots: [SAMPLE_SLOT],
      restoreSchema: { type: 'object', properties: { scroll: { type: 'number' } } },
      restoreSchemaVersion: 1,
    },
    { id: 'tree', title: 'Tree', surface: 'panel', icon: 'database', prewarm: false },
    { id: 'form', title: 'Form', surface: 'dialog', resultSchema: { type: 'boolean' } },
  ],
  sidePanels: [{ id: 'history', title: 'History', icon: 'history' }],
  fileHandlers: [
    {
      id: 'archive',
      types: ['.tar.gz', '.C++', 'application/zip', 'Archivefile'],
      fallback: true,
      ai: { selection: true, elementDiff: false, documentSchema: 'sample.archive@1' },
    },
  ],
  notebooks: [{ type: 'sample-book', extensions: ['.book'] }],
  markdown: {
    fences: ['chart'],
    rules: [{ id: 'wiki', priority: 1000, triggers: ['[['], fences: ['wiki'], hoverPreview: 'provider' }],
  },
  markdownRequirements: [
    {
      id: 'math',
      provider: { publisher: 'acme', id: 'math' },
      ruleId: 'tex',
      contractDigest: SAMPLE_DIGEST,
      selection: 'user',
      when: { origin: ['owner-view'], fenceLanguage: ['tex'] },
    },
  ],
  terminalAdvisors: [{ id: 'explain', scope: 'window', priority: -1000 }],
  terminalLocations: [{ scheme: 'box', pathStyle: 'posix', session: [{ name: 'id', shape: 'hex' }] }],
  visuals: [{ id: 'chart', entry: 'chart/index.html', contract: 'chart/contract.json', contractDigest: SAMPLE_DIGEST }],
  languages: [{ id: 'query', name: 'Query', extensions: ['.Q', 'Queryfile'], grammar: { keywords: ['select'] } }],
  snippets: [{ language: 'query', snippets: [{ prefix: 'sel', body: 'select ${1:*}$0', description: 'Select' }] }],
  statusBar: [{ id: 'state', text: 'Ready', command: 'sample.run' }],
  titleBar: [{ id: 'run', title: 'Run', align: 'left', monogram: '🚀🚀', icon: 'play', command: 'sample.run' }],
  keybindings: [{ command: 'sample.run', key: 'Ctrl + Shift + K', mac: 'cmd+k', when: 'editor-focus' }],
  menus: [{ placement: 'editor', command: 'sample.run', order: 0.5, when: '!terminal-focus' }],
  settings: [
    { key: 'mode', type: 'string', default: 'fast', title: 'Mode', options: [{ value: 'fast', title: 'Fast' }] },
    { key: 'rows', type: 'number', default: 5, title: 'Rows', minimum: 1, maximum: 5 },
  ],
  languageServers: [{ id: 'server', languages: ['query', 'sql'], start: { sidecar: 'tool' }, transport: 'stdio' }],
  debugAdapters: [{ id: 'adapter', start: { nativeProfile: 'native' }, transport: 'stdio' }],
} as const satisfies PluginContributions;
