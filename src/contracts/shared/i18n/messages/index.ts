/** Every group of messages: one line for each file of this folder. `git` merges additions by itself. */
export { about } from './about.ts';
export { ai } from './ai.ts';
export { app } from './app.ts';
export { browser } from './browser.ts';
export { commands } from './commands.ts';
export { dialogs } from './dialogs.ts';
export { editor } from './editor.ts';
export { language } from './language.ts';
export { menu } from './menu.ts';
export { palette } from './palette.ts';
export { plugins } from './plugins.ts';
export { problems } from './problems.ts';
export { search } from './search.ts';
export { settings } from './settings.ts';
export { sidebar } from './sidebar.ts';
export { titlebar } from './titlebar.ts';
export { welcome } from './welcome.ts';
