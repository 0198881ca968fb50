import { evaluateWhenClause, parseWhenClause } from '#contracts/shared/when-clause.ts';

export type ContextReader = (key: string) => boolean;

/** Answers the keys that a plugin's when clause may name. Any other is false. */
export function workbenchContextReader(ports: {
  activeTab(): { readonly kind: string } | null | undefined;
}): ContextReader {
  const hasFocus = (selector: string): boolean => document.activeElement?.closest(selector) != null;
  return (key) => {
    const kind = ports.activeTab()?.kind;
    switch (key) {
      case 'active-target-present':
        return kind !== undefined;
      case 'active-target-file':
        return kind === 'file';
      case 'active-target-document':
        return kind === 'file' || kind === 'protected';
      case 'editor-focus':
        return hasFocus('.cm-editor');
      case 'terminal-focus':
        return hasFocus('.xterm');
      default:
        return false;
    }
  };
}

/** Without a clause, always; with one that doesn't parse, never. */
export function whenHolds(when: unknown, read: ContextReader): boolean {
  if (when === undefined) return true;
  const clause = parseWhenClause(when);
  return clause !== null && evaluateWhenClause(clause, read);
}
