import { t } from '#contracts/shared/i18n/translation.ts';
import { pathOfFileUri } from '#core/shared/files/file-uri.ts';
import { withSlashes } from '#core/shared/files/path-relation.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import type { CodeContext } from '../../code/contract.ts';

/** "#L12", "#L12C3", "#L12,3" or "#L12-L20", counted from one. */
const LINE_FRAGMENT = /#L(\d+)(?:[C,:](\d+))?(?:-L?[\d,:C]+)?$/;

/** Null for a path that does not begin with dots, or leaves the first folder of the base. */
export function resolveRelativeToFile(relativePath: string, baseFile: string): string | null {
  if (!/^\.\.?[/\\]/.test(relativePath)) return null;
  const segments = baseFile.split(/[/\\]/).slice(0, -1);
  for (const segment of relativePath.split(/[/\\]+/)) {
    if (segment === '..' && segments.length <= 1) return null;
    if (segment === '..') segments.pop();
    else if (segment !== '' && segment !== '.') segments.push(segment);
  }
  return segments.join(baseFile.includes('\\') ? '\\' : '/');
}

/** The address of the file that a comment names, with its line; null unless the window may see such a file. */
export async function resolveRelativeLink(context: CodeContext, tabId: string, target: string): Promise<string | null> {
  const baseFile = context.findTab(tabId)?.filePath;
  const fragment = LINE_FRAGMENT.exec(target)?.[0] ?? '';
  const path = baseFile && resolveRelativeToFile(target.slice(0, target.length - fragment.length), baseFile);
  const status = path ? await context.host.statFile(path).catch(() => null) : null;
  if (!path || !status || status.directory) return null;
  const encoded = withSlashes(path).split('/').map(encodeURIComponent).join('/');
  // A share's server is the address's host, and a drive comes after an empty one.
  const start = encoded.startsWith('//') ? '' : encoded.startsWith('/') ? '//' : '///';
  return `file:${start}${encoded}${fragment}`;
}

/** The host asks the person before it hands a web address to the browser. */
export async function openLink({ host, notify, openLocation }: CodeContext, target: string): Promise<void> {
  const url = URL.parse(target);
  if (url?.protocol === 'http:' || url?.protocol === 'https:') {
    window.open(url.href, '_blank', 'noopener,noreferrer');
    return;
  }
  const path = pathOfFileUri(target, host.platform);
  if (!url || path === null) return notify(t('lspPresentation.linkUnsupported', { target }), true);
  const [, line = 1, column = 1] = LINE_FRAGMENT.exec(url.hash) ?? [];
  const start = { line: Math.max(0, Number(line) - 1), character: Math.max(0, Number(column) - 1) };
  await openLocation(path, { start, end: start }).catch((error: unknown) => notify(failureText(error), true));
}
