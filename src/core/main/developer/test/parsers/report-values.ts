/** Reading what a runner wrote, of which nothing is trusted. */
import { realpathSync } from 'node:fs';
import path from 'node:path';
import { stripVTControlCharacters } from 'node:util';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { normalizeTestSourceLocation, type TestSourceLocation } from '#contracts/shared/developer/test/runs.ts';
import { isWorkspaceRelativePath } from '#contracts/shared/developer/workspace-relative-path.ts';
import type { ReportedTest, ReportMetadata } from './parse-task.ts';

export type Fields = Readonly<Record<string, unknown>>;

export function fieldsOf(value: unknown): Fields {
  return isPlainRecord(value) ? value : {};
}

export function recordsOf(value: unknown): Fields[] {
  return Array.isArray(value) ? value.filter(isPlainRecord) : [];
}

export function textOf(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

export function textsOf(value: unknown): string[] {
  return Array.isArray(value) ? value.map(textOf).filter(Boolean) : [];
}

export function numberOf(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) && value >= 0 ? value : undefined;
}

/** Without escape sequences, and without control characters other than line feeds and tabs. */
export function plainText(text: string): string {
  return stripVTControlCharacters(text).replaceAll(/[^\P{Cc}\n\t]/gu, '');
}

/** A reported path as the project names it, or null outside. A relative one begins at `base`. */
export function projectPath(root: string, base: string, reported: string): string | null {
  const inside = (target: string): string | null => {
    const relative = path.relative(root, target).replaceAll('\\', '/');
    return isWorkspaceRelativePath(relative) ? relative : null;
  };
  const target = path.resolve(root, base, reported.replaceAll('\\', '/'));
  try {
    // The root may have been reached through a link. A path on another machine is not looked up.
    return inside(target) ?? (/^[/\\]{2}/.test(target) ? null : inside(realpathSync.native(target)));
  } catch {
    return null;
  }
}

export function locationAt(file: string | null, line: unknown): TestSourceLocation | null {
  return normalizeTestSourceLocation(file, line) ?? normalizeTestSourceLocation(file, null);
}

/** Finds a test of the scope's file among the candidates; each further test of that name gets the next line. */
export function candidateLocator({
  scope,
  candidates,
}: ReportMetadata): (selector: string) => TestSourceLocation | null {
  const bySelector = Map.groupBy(candidates, ({ selector }) => selector);
  return (selector) => {
    const waiting = bySelector.get(selector) ?? [];
    return locationAt(scope.path, (waiting.length > 1 ? waiting.shift() : waiting[0])?.line);
  };
}

/** Stands for a failure that belongs to no test, so that the file can't pass. */
export function fileFailure({ scope }: ReportMetadata, message: string): ReportedTest {
  return {
    titles: [path.posix.basename(scope.path)],
    status: 'errored',
    location: locationAt(scope.path, null),
    message,
  };
}
