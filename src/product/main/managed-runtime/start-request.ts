/** The shape of what a plugin sends to start, or to retire, a runtime. Each check answers the first fault. */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { utf8Length } from '#contracts/shared/json/index.ts';
import {
  MANAGED_AGENT_RUNTIME_SECRET_ENV,
  type ManagedRuntimeAttempt,
  type ManagedRuntimeScope,
  TASK_GATEWAY_VARIABLE,
} from '#contracts/shared/product/managed-runtime.ts';
import { managedOpencodeConfigIssue } from './configuration.ts';
import { MANAGED_OPENCODE_START_POLICY, MAX_INSTRUCTION_BYTES } from './limits.ts';

/**
 * A key outside this list is refused by name, so a new start field must be added here before
 * anything can send it. Being listed does not make a field required: `imageInput`, `secrets` and
 * `taskGatewayCredential` may all be undefined.
 */
const START_MEMBERS = [
  'configurationId',
  'owner',
  'profileId',
  'config',
  'imageInput',
  'instructions',
  'secrets',
  'taskGatewayCredential',
];
const CONTROL = /\p{Cc}/u;
const MAX_ID_CHARS = 256;

const isToken = (value: unknown): value is string =>
  typeof value === 'string' && /^[A-Za-z0-9][\w.:-]{0,127}$/.test(value);

export function isManagedProfileId(value: unknown): value is string {
  return typeof value === 'string' && /^[a-z][a-z0-9-]{0,63}$/.test(value);
}

/**
 * Equal counts plus the presence of each name leave no room for an extra key, so a record with one
 * unknown member fails even if the rest is right.
 */
function hasExactly(value: unknown, members: readonly string[]): value is Record<string, unknown> {
  return isPlainRecord(value) && Object.keys(value).length === members.length && members.every((name) => name in value);
}

export function isAttempt(value: unknown): value is ManagedRuntimeAttempt {
  if (!hasExactly(value, ['taskId', 'attemptId', 'generation'])) return false;
  const { taskId, attemptId, generation } = value;
  // Bounds the two ids by length and bars control characters, but is looser than `isToken`: spaces
  // and slashes pass here.
  const isId = (id: unknown): boolean =>
    typeof id === 'string' && id !== '' && id.length <= MAX_ID_CHARS && !CONTROL.test(id);
  return isId(taskId) && isId(attemptId) && Number.isSafeInteger(generation) && (generation as number) > 0;
}

export function isManagedOpencodeOwner(value: unknown): value is ManagedRuntimeScope {
  if (!hasExactly(value, ['instanceId', 'scope', 'attempt']) || !isToken(value['instanceId'])) return false;
  // A workspace owner must still carry `attempt`, as null. Leaving the member out already fails
  // the exact-member check above.
  return value['scope'] === 'attempt'
    ? isAttempt(value['attempt'])
    : value['scope'] === 'workspace' && value['attempt'] === null;
}

function secretsIssue(secrets: unknown, secretKeyChars: number): string | null {
  if (secrets === undefined) return null;
  if (!isPlainRecord(secrets)) return 'secrets';
  for (const [name, ref] of Object.entries(secrets)) {
    const isNamed = MANAGED_AGENT_RUNTIME_SECRET_ENV.includes(name) && name !== TASK_GATEWAY_VARIABLE;
    // An empty reference gets past this test and is answered as `secrets.NAME.key` below, while
    // one with a foreign member is answered as `secrets.NAME`.
    const isReference = isPlainRecord(ref) && Object.keys(ref).every((member) => ['key', 'scope'].includes(member));
    if (!isNamed || !isReference) return `secrets.${name}`;
    const { key, scope } = ref;
    if (typeof key !== 'string' || key === '' || key.length > secretKeyChars) return `secrets.${name}.key`;
    if (![undefined, 'project', 'machine'].includes(scope as undefined)) return `secrets.${name}.scope`;
  }
  return null;
}

/**
 * Answers null for a sound request, else a text that names the fault. Owner comes before the
 * credential, because the last check relies on an owner that has already been narrowed.
 */
export function managedOpencodeStartIssue(
  spec: unknown,
  policy: typeof MANAGED_OPENCODE_START_POLICY = MANAGED_OPENCODE_START_POLICY,
): string | null {
  if (!isPlainRecord(spec)) return 'start request must be an object';
  const foreign = Object.keys(spec).find((member) => !START_MEMBERS.includes(member));
  if (foreign !== undefined) return `${foreign} is not a start field`;
  const { configurationId, owner, profileId, config, imageInput, instructions, secrets } = spec;
  if (!isToken(configurationId)) return 'configurationId';
  if (!isManagedOpencodeOwner(owner)) return 'owner';
  if (!isManagedProfileId(profileId)) return 'profileId';
  const issue = managedOpencodeConfigIssue(config);
  if (issue !== null) return issue;
  if (imageInput !== undefined && typeof imageInput !== 'boolean') return 'imageInput';
  // Empty instructions pass. The type check must stand first, since `includes` would throw on a
  // number.
  if (typeof instructions !== 'string' || instructions.includes('\0')) return 'instructions';
  // The ceiling counts UTF-8 bytes, not characters: a text of 10 "é" counts as 20.
  if (utf8Length(instructions) > MAX_INSTRUCTION_BYTES) return 'instructions exceed their ceiling';
  return (
    secretsIssue(secrets, policy.secretKeyChars) ??
    (isTaskCredential(spec['taskGatewayCredential'], owner, policy.taskCredentialBytes)
      ? null
      : 'taskGatewayCredential')
  );
}

/**
 * The credential belongs to an attempt, so a workspace owner passes only without one. Both ends of
 * the range are allowed: with min 32 and max 64, 32 bytes pass and 31 fail.
 */
function isTaskCredential(
  value: unknown,
  owner: ManagedRuntimeScope,
  { min, max }: { readonly min: number; readonly max: number },
): boolean {
  if (value === undefined) return true;
  if (typeof value !== 'string' || owner.scope !== 'attempt' || CONTROL.test(value)) return false;
  const bytes = utf8Length(value);
  return bytes >= min && bytes <= max;
}
