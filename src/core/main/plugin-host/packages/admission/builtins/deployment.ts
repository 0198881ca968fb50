/** Where a build keeps its builtin packages, and the policy that says whose signature counts. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';

export const BUILTIN_PLUGINS_FOLDER = 'builtin-plugins';
export const PACKAGE_INVENTORY_FILE = 'package-inventory.json';
export const PACKAGE_INVENTORY_SIGNATURE_FILE = 'package-inventory.signature.json';
/** Beside the program, and outside the folder that it vouches for. */
export const SIGNING_POLICY_FILE = 'host/signing-policy.json';
/** Beside the policy: the native profiles of these packages that may start what the product pins. */
export const AUTHORITY_PINS_FILE = 'host/authority-pins.json';

export interface BuiltinDeployment {
  readonly directory: string;
  /** As read; it is checked where it is used. Under one that is not valid, no builtin package runs. */
  readonly policy: unknown;
}

export function readBuiltinDeployment(built: string): BuiltinDeployment {
  const directory = join(built, BUILTIN_PLUGINS_FOLDER);
  try {
    return { directory, policy: JSON.parse(readFileSync(join(built, SIGNING_POLICY_FILE), 'utf8')) };
  } catch {
    return { directory, policy: null };
  }
}
