import { TestRunner } from 'vitest';
import { findProgram, PROGRAMS, requireProgram } from './programs.mjs';

export type ProgramName = keyof typeof PROGRAMS;

/**
 * The path of a real outside program, for the running test. Where it is missing the test is skipped; with `CI` set it
 * fails. Outside a test (in `beforeAll`) nothing can be skipped: put `describe.skipIf(lacks(…))` around it.
 */
export function program(name: ProgramName): string {
  if (lacks(name)) TestRunner.getCurrentTest()?.context.skip(`needs the package ${PROGRAMS[name].package}`);
  return requireProgram(name);
}

/** Whether tests that need these programs are to be skipped. Never with `CI` set: there they must fail. */
export function lacks(...names: ProgramName[]): boolean {
  return !process.env['CI'] && names.some((name) => findProgram(name) === undefined);
}
