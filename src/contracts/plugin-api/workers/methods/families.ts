/** Every family of broker methods: one line for each. `git` merges additions by itself. */
export { agents } from './agents.ts';
export { chrome } from './chrome.ts';
export { dialogs } from './dialogs.ts';
export { documents, views } from './documents.ts';
export { editor } from './editor.ts';
export { files } from './files.ts';
export { markdown } from './markdown.ts';
export { network } from './network.ts';
export { processes } from './processes.ts';
export { resources } from './resources.ts';
export { services } from './services.ts';
export { storage } from './storage.ts';
export { streams } from './streams.ts';
export { terminals } from './terminals.ts';
export { windowBasics } from './window.ts';
export { viewHost } from './view-host.ts';
export { viewTabs } from './view-tabs.ts';
export { tools } from './tools.ts';
