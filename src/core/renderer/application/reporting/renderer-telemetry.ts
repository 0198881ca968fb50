let started: Promise<void> | undefined;

/** Has the window's uncaught failures reported, if the host sends reports; otherwise nothing is loaded. Never rejects. */
export function initRendererTelemetry(
  enabled: boolean,
  homeDir: string,
  capture: (json: string) => void,
): Promise<void> {
  started ??= enabled
    ? import('./error-client.ts')
        .then(({ startRendererTelemetry }) => startRendererTelemetry(homeDir, capture))
        .catch((error: unknown) => console.error('[telemetry] renderer initialization failed:', error))
    : Promise.resolve();
  return started;
}
