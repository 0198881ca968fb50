export { createTestClock, type TestClock } from './testing/clock.ts';
