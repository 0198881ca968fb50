/** Every family of broker methods: one line for each. `git` merges additions by itself. */
export { dialogs } from './dialogs.ts';
