/** A stack of a few hundred frames; longer ones come from a recursion and repeat themselves. */
const MAX_BOOTSTRAP_DIAGNOSTIC = 20_000;

function diagnosticText(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  return error.stack ?? `${error.name}: ${error.message}`;
}

export function reportBootstrapFailure(error: unknown, logger: Pick<Console, 'error'> = console): void {
  const text = diagnosticText(error);
  const shown =
    text.length > MAX_BOOTSTRAP_DIAGNOSTIC
      ? `${text.slice(0, MAX_BOOTSTRAP_DIAGNOSTIC)}\n[startup diagnostic truncated]`
      : text;
  logger.error(`[app] bootstrap failed:\n${shown}`);
}

/** Replaces the page by the one message that the window could not start. */
export function showStartupFailure(message: string, page: Document = document): void {
  const block = page.createElement('pre');
  block.className = 'fatal-error';
  block.textContent = message;
  page.body.replaceChildren(block);
  page.documentElement.removeAttribute('data-startup-pending');
}
