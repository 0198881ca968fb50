import { isIdentifier } from '../workers/argument-primitives/primitives.ts';
import { shape, wholeNumber, type Tested } from '../workers/argument-primitives/shapes.ts';

/** Ties a started process to one attempt of an agent task. */
export const isGatewayAttemptBinding = shape({
  admission: isIdentifier,
  taskId: isIdentifier,
  attemptId: isIdentifier,
  generation: wholeNumber(1),
});
export type GatewayAttemptBinding = Tested<typeof isGatewayAttemptBinding>;
