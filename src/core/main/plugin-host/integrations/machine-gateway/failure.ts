/** The project of a call isn't open in any window that serves it. */
export const MACHINE_GATEWAY_PROJECT_NOT_OPEN = 'project_not_open';

/** A tool's answer that agents read as an error. */
export function gatewayFailure(message: string, code?: string): object {
  return { isError: true, content: [{ type: 'text', text: code === undefined ? message : `${code}: ${message}` }] };
}

export const projectNotOpen = (): object =>
  gatewayFailure('The project is not open in Vorn', MACHINE_GATEWAY_PROJECT_NOT_OPEN);

export const resultTooLarge = (): object => gatewayFailure('Tool result is too large');

/** In bytes, as it would be sent. */
export function jsonBytes(value: unknown): number {
  return Buffer.byteLength(JSON.stringify(value ?? null));
}
