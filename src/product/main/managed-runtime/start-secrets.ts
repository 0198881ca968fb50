import {
  type ManagedRuntimeSecretRef,
  type ManagedRuntimeStart,
  TASK_GATEWAY_VARIABLE,
} from '#contracts/shared/product/managed-runtime.ts';

/** The variables that carry a start's secrets. `missing` does not return; the first name that it gets ends all. */
export async function managedRuntimeStartSecrets(
  spec: Pick<ManagedRuntimeStart, 'secrets' | 'taskGatewayCredential'>,
  resolve: (name: string, ref: ManagedRuntimeSecretRef) => unknown,
  missing: (name: string) => never,
  prepare?: () => Promise<boolean>,
): Promise<Record<string, string>> {
  if (prepare && !(await prepare())) missing('gateway');
  const secrets: Record<string, string> = {};
  for (const [name, ref] of Object.entries(spec.secrets ?? {})) {
    const value = await resolve(name, ref);
    if (typeof value !== 'string' || value === '') missing(name);
    else secrets[name] = value;
  }
  if (spec.taskGatewayCredential !== undefined) secrets[TASK_GATEWAY_VARIABLE] = spec.taskGatewayCredential;
  return secrets;
}
