/** Whether a tool's request deserves a second look before the person allows it. What can't be judged does. */
import { isRecord } from '#contracts/shared/records/members.ts';
import { MAX_DEPTH, MAX_STRINGS, MAX_TEXT } from './limits.ts';

/**
 * None of these has the `g` flag, so `test` keeps no position between calls and the list can be
 * shared. Adding that flag would make results depend on the call before.
 */
const DANGEROUS_COMMANDS: readonly RegExp[] = [
  // Whole trees, disks and the person's rights.
  /\brm\s+(?:-\S+\s+)*-\S*[rf]/i,
  /\b(?:mkfs|fdisk|parted|shred|wipefs)\b/i,
  /\bdd\b[^\n]*\bof=/i,
  /\b(?:sudo|doas|su|pkexec|runas)\b/i,
  /\bch(?:mod|own)\s+(?:-\S+\s+)*-\S*R/i,
  // Foreign code that is run unseen.
  /\b(?:curl|wget|iwr|invoke-webrequest)\b[\s\S]*\|\s*(?:\S*\/)?(?:ba|z|da|fi|k)?sh\b/i,
  /\b(?:iex|invoke-expression)\b/i,
  /\beval\b/i,
  /\bbase64\b[\s\S]*\|/i,
  // Work that others can't get back.
  /\bgit\s+push\b[^\n]*(?:--force|\s-f\b|--mirror|--delete)/i,
  /\bgit\s+(?:reset\s+--hard|clean\s+-\S*f)/i,
  /\b(?:shutdown|reboot|halt|poweroff)\b/i,
  /\bkill(?:all)?\s+-(?:9|KILL)\b/i,
  /\b(?:del|rd|rmdir)\s+\/s\b/i,
  /\bformat\s+[a-z]:/i,
  /:\(\)\s*\{/,
];

/**
 * A name counts only as a whole part of a path: `.env` and `.env.local` match,
 * `src/environment.ts` doesn't.
 */
const SENSITIVE_PATH =
  /(?:^|[\\/\s"'=~])(?:\.ssh|\.gnupg|\.aws|\.azure|\.kube|\.docker|\.netrc|\.npmrc|\.pypirc|\.pgpass|\.git-credentials|\.env(?:\.[\w-]+)?|id_(?:rsa|dsa|ecdsa|ed25519)|credentials(?:\.json)?|shadow|passwd|sudoers)(?=$|[\\/\s"';|&)])|\.(?:pem|key|p12|pfx|kdbx|keystore|jks)(?=$|[\s"';|&)])|(?:^|[\s"'=])\/(?:etc|boot|dev|proc|sys)\//i;

export function agentPermissionDangerousCommand(text: string): boolean {
  return DANGEROUS_COMMANDS.some((pattern) => pattern.test(text));
}

export function agentPermissionSensitivePath(text: string): boolean {
  return SENSITIVE_PATH.test(text);
}

/**
 * Text that isn't JSON comes back unchanged, so `sudo make install` is judged as one string.
 */
function parsed(text: string): unknown {
  try {
    return JSON.parse(text) as unknown;
  } catch {
    return text;
  }
}

/** Of a "permission-request" event's "argumentsText". */
export function agentPermissionRequestSensitive(argumentsText: unknown): boolean {
  if (typeof argumentsText !== 'string') return false;
  // Comes before the parsing, so oversized text is neither parsed nor run through the patterns.
  if (argumentsText.length > MAX_TEXT) return true;
  // Counts the strings of the whole request, not of one container, because all levels of the
  // recursion share it.
  let texts = 0;
  const isSensitive = (value: unknown, depth: number): boolean => {
    if (typeof value === 'string') {
      texts += 1;
      const text = value.trim();
      return texts > MAX_STRINGS || agentPermissionDangerousCommand(text) || agentPermissionSensitivePath(text);
    }
    if (!Array.isArray(value) && !isRecord(value)) return false;
    // The depth is compared first, so a container at the limit counts as sensitive even when it is
    // empty, and the recursion can't go deeper.
    return depth >= MAX_DEPTH || Object.values(value).some((member) => isSensitive(member, depth + 1));
  };
  return isSensitive(parsed(argumentsText), 0);
}
