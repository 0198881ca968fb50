import type { Test } from '../argument-primitives/shapes.ts';

/** The check of a call whose arguments have rules of their own, named "validate" with its method's family and verb. */
export type ArgumentBinding<Arguments> = (method: string, args: unknown) => args is Arguments;

/** A binding that doesn't read the method's name. */
export function binding<Arguments>(test: Test<Arguments>): ArgumentBinding<Arguments> {
  return (_method, args) => test(args);
}

/** A binding as the `args` of its method's row. */
export function bound<Arguments>(method: string, validate: ArgumentBinding<Arguments>): Test<Arguments> {
  return (args) => validate(method, args);
}
