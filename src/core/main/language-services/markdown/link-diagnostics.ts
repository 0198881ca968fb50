/*
 * Gives a diagnostic a new message chosen by its code. The names and paths for the sentence come
 * from the diagnostic's untyped `data`, where only strings count. An empty result means that no
 * sentence could be formed, and the diagnostic is then returned as it came; otherwise a copy
 * differs in its message alone.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import type { LspDiagnostic } from '#contracts/shared/lsp/records.ts';
import { isInsideFsPath } from '../../platform/paths/comparable-path.ts';
import { memberOf } from '../member-of.ts';

/** The Markdown server's link diagnostics in the person's language. One that is not understood keeps its own text. */
export function localizeMarkdownDiagnostic(diagnostic: LspDiagnostic, rootPath: string): LspDiagnostic {
  const message = localizedMessage(diagnostic, rootPath);
  return message ? { ...diagnostic, message } : diagnostic;
}

function localizedMessage({ code, data }: LspDiagnostic, rootPath: string): string {
  // Anything but a string reads as '', so the `&&` chains below end in '' instead of a sentence
  // with a gap.
  const textAt = (...names: string[]): string => {
    const value = memberOf(data, ...names);
    return typeof value === 'string' ? value : '';
  };
  const [target, fsPath, heading] = [textAt('hrefText'), textAt('fsPath'), textAt('fragment')];
  const reference = textAt('ref');
  // A duplicate definition carries `ref` as an object with `text`, a missing reference as a plain
  // string.
  const definition = textAt('ref', 'text');
  switch (code) {
    case 'link.no-such-file': {
      // Without a path nothing can be called outside, so the link counts as broken.
      const isOutside = fsPath !== '' && !isInsideFsPath(fsPath, rootPath);
      const key = isOutside ? 'markdownLanguage.outsideRoots' : 'markdownLanguage.brokenLink';
      return (target || fsPath) && t(key, { target: target || fsPath });
    }
    case 'link.no-such-header-in-own-file':
      return target && t('markdownLanguage.missingHeading', { target });
    case 'link.no-such-header-in-file':
      return heading && target && t('markdownLanguage.missingHeadingInFile', { heading, target });
    case 'link.no-such-reference':
      return reference && t('markdownLanguage.missingReference', { reference });
    case 'link.unused-definition':
      return t('markdownLanguage.unusedDefinition');
    case 'link.duplicate-definition':
      return definition && t('markdownLanguage.duplicateDefinition', { reference: definition });
    default:
      return '';
  }
}
