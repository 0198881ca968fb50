/** Every family of the window's handlers: one line for each. */
export { chrome } from './handlers/chrome.ts';
export { compute } from './handlers/compute.ts';
export { dialogs } from './handlers/dialogs.ts';
export { editor } from './handlers/editor.ts';
export { notices } from './handlers/notices.ts';
export { pickers } from './handlers/pickers.ts';
export { scopes } from './handlers/scopes.ts';
export { settings } from './handlers/settings.ts';
export { viewContent } from './handlers/view-content.ts';
export { viewHost } from './handlers/view-host.ts';
export { tabs } from './handlers/tabs.ts';
export { viewTabs } from './handlers/view-tabs.ts';
