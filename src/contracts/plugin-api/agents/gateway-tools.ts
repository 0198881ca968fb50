import { isIdentifier, isRecord } from '../workers/argument-primitives/primitives.ts';
import {
  argumentList,
  having,
  listOf,
  optional,
  shape,
  text,
  type AnyTest,
} from '../workers/argument-primitives/shapes.ts';
import { PLUGIN_WORKER_LIMITS } from '../workers/limits.ts';

export const MACHINE_GATEWAY_WIRE_LIMITS = Object.freeze({ tools: 256, toolNameChars: 128 });

const isToolName = text(1, MACHINE_GATEWAY_WIRE_LIMITS.toolNameChars);

/** The check of the tools to publish and the names of those that change something, around that of a schema. */
export function gatewayToolSnapshotOf(isValue: AnyTest) {
  const isSchema = having(isRecord, isValue);
  const isTool = shape({
    name: isToolName,
    description: text(0, PLUGIN_WORKER_LIMITS.stringLength),
    inputSchema: isSchema,
    outputSchema: optional(isSchema),
    /** The package whose tool it is. */
    provider: optional(isIdentifier),
  });
  const { tools } = MACHINE_GATEWAY_WIRE_LIMITS;
  return argumentList(listOf(isTool, 0, tools), listOf(isToolName, 0, tools));
}

export function isMachineGatewayToolSnapshot(args: unknown, isValue: AnyTest): boolean {
  return gatewayToolSnapshotOf(isValue)(args);
}
