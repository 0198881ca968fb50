export type * from './dialogs.ts';
export type * from './menu.ts';
export type * from './messages.ts';
export type * from './page.ts';
export type * from './shell.ts';
export type * from './values.ts';
export type * from './window.ts';
export { BulkText } from './bulk-text.ts';
export { BRIDGE_SIDE_GLOBAL } from './messages.ts';
