import { longestTasksOf } from './support/page-tasks.ts';

/** The longest task while a tree of 100,000 rows is used. */
export default longestTasksOf('explorer', [
  ['scrolling 100,000 rows of the explorer, longest task', 'scrollTree'],
  ['closing and opening a folder among them, longest task', 'openAndCloseFolder'],
]);
