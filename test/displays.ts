import { afterAll } from 'vitest';
import { keepDisplays } from '#shell/testing/display.ts';

/** The tests of one file follow each other on the same display: each leaves it empty. */
afterAll(keepDisplays());
