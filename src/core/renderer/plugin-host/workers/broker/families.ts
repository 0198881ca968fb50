/** Every family of the window's handlers: one line for each. */
export { compute } from './handlers/compute.ts';
export { notices } from './handlers/notices.ts';
export { pickers } from './handlers/pickers.ts';
export { scopes } from './handlers/scopes.ts';
export { settings } from './handlers/settings.ts';
