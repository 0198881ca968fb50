import { longestTasksOf } from './support/page-tasks.ts';

/** The longest task while long lists are used. */
export default longestTasksOf('panels', [
  ['scrolling 100,000 problems, longest task', 'scrollProblems'],
  ['filtering 100,000 problems, longest task', 'filterProblems'],
  ['scrolling 1,000,000 lines of output, longest task', 'scrollOutput'],
  ['2,000 lines of output a frame, longest task', 'writeOutput'],
]);
