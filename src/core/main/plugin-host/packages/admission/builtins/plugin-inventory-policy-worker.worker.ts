/** Verifies one builtin inventory away from the host's event loop. */
import { parentPort } from 'node:worker_threads';
import type { InventoryPolicyTask } from './inventory-policy-runner.ts';
import { verifyBuiltinPackageInventory } from './inventory-signature.ts';

parentPort?.once('message', ({ raw, signature, policy, key }: InventoryPolicyTask) => {
  parentPort?.postMessage({ key, value: verifyBuiltinPackageInventory(raw, signature, policy) });
});
