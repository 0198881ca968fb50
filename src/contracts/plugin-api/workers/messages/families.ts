/** Every family of worker messages: one line for each. `git` merges additions by itself. */
export { lifecycle } from './lifecycle.ts';
