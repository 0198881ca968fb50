import { pluginSidecarFrameIssue } from '#contracts/plugin-api/sidecars/frames.ts';
import { PLUGIN_SIDECAR_LIMITS } from '#contracts/plugin-api/sidecars/limits.ts';

export interface FramedStdioGate {
  /** Answers the frames that this text completes, each with its line break. */
  push(text: string): string;
  flush(): string;
  readonly violated: boolean;
}

/**
 * Lets through one JSON object a line, and nothing more after the first line that is none. `divert` takes a line for
 * the host, `classify` rewrites or drops it, and `hold` keeps the finished frame to send it later.
 */
export function createFramedStdioGate(
  onViolation: (reason: string) => void,
  limits: { readonly frameBytes: number } = PLUGIN_SIDECAR_LIMITS,
  divert?: (line: string) => boolean,
  classify: (line: string) => string | null = (line) => line,
  hold?: (frame: string) => boolean,
): FramedStdioGate {
  let pending = '';
  let violated = false;

  function violate(reason: string): void {
    pending = '';
    violated = true;
    onViolation(reason);
  }

  function release(lines: readonly string[]): string {
    let frames = '';
    for (const whole of lines) {
      const line = whole.endsWith('\r') ? whole.slice(0, -1) : whole;
      if (line === '') continue;
      const issue = pluginSidecarFrameIssue(line, limits);
      if (issue !== null) {
        violate(issue);
        return '';
      }
      const classified = divert?.(line) ? null : classify(line);
      if (classified !== null && !hold?.(`${classified}\n`)) frames += `${classified}\n`;
    }
    return frames;
  }

  return {
    push(text) {
      if (violated) return '';
      const lines = text.split('\n');
      lines[0] = pending + lines[0]!;
      pending = lines.pop()!;
      const frames = release(lines);
      if (Buffer.byteLength(pending) > limits.frameBytes) violate(`a frame is at most ${limits.frameBytes} bytes`);
      return frames;
    },
    flush() {
      const last = pending;
      pending = '';
      return release([last]);
    },
    get violated() {
      return violated;
    },
  };
}
