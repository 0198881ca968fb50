import { execFile } from 'node:child_process';

/** Windows takes some hundred milliseconds for its answer, the others a few. */
const ANSWER_TIMEOUT_MS = 5_000;

interface Question {
  readonly program: string;
  readonly parameters: readonly string[];
  readonly yes: RegExp;
}

const STATUS = ['org.a11y.Bus', '/org/a11y/bus', 'org.a11y.Status', 'ScreenReaderEnabled'];

/** How each system tells whether somebody has the screen read out. */
const QUESTIONS: Partial<Record<NodeJS.Platform, Question>> = {
  linux: { program: 'busctl', parameters: ['--user', 'get-property', ...STATUS], yes: /^b true/ },
  darwin: {
    program: 'defaults',
    parameters: ['read', 'com.apple.universalaccess', 'voiceOverOnOffKey'],
    yes: /^1/,
  },
  win32: { program: 'tasklist.exe', parameters: ['/FO', 'CSV', '/NH'], yes: /^"(?:narrator|nvda|jfw)\.exe"/im },
};

/** Whether a screen reader runs. A system that can't tell has none. */
export function hasScreenReader(platform = process.platform): Promise<boolean> {
  const question = QUESTIONS[platform];
  if (!question) return Promise.resolve(false);
  const { program, parameters, yes } = question;
  return new Promise((resolve) => {
    execFile(program, parameters, { timeout: ANSWER_TIMEOUT_MS, windowsHide: true }, (error, answer) =>
      resolve(!error && yes.test(answer)),
    );
  });
}
