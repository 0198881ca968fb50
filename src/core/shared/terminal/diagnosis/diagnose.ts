import type { DiagnosisHint, DiagnosisInput, DiagnosisRule } from './contract.ts';
import { gitSubcommand, missingFile, notExecutable, notFound, noUpstream, npmError, portInUse } from './rules.ts';

/** A hang-up, Ctrl+C, Ctrl+\, a kill, a closed pipe, a request to end, Ctrl+Z (macOS, Linux); Ctrl+C on Windows. */
const SIGNAL_CODES: ReadonlySet<number> = new Set([
  129, 130, 131, 137, 141, 143, 146, 148, 0xc0_00_01_3a, -1_073_741_510,
]);

/** npm comes before the rules for files, whose words its reports hold too. */
const TERMINAL_DIAGNOSIS_ADAPTERS: readonly { readonly id: string; readonly rules: readonly DiagnosisRule[] }[] = [
  { id: 'shell', rules: [notFound] },
  { id: 'git', rules: [gitSubcommand, noUpstream] },
  { id: 'npm', rules: [npmError] },
  { id: 'system', rules: [notExecutable, portInUse, missingFile] },
];

/** Explains a failed command by fixed rules. Nothing is sent anywhere for it. */
export function diagnose(input: DiagnosisInput): DiagnosisHint | undefined {
  const { exitCode, command } = input;
  if (exitCode === null || exitCode === 0 || SIGNAL_CODES.has(exitCode) || command.trim() === '') return undefined;
  for (const { id, rules } of TERMINAL_DIAGNOSIS_ADAPTERS) {
    for (const rule of rules) {
      const hint = rule(input);
      if (hint) return { ...hint, adapterId: id };
    }
  }
  return undefined;
}
