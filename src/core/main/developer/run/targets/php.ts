import { MAX_PROJECT_MANIFEST_BYTES } from './limits.ts';
import type { LanguageRunProjectFs } from './project-fs.ts';

/** Whether a script is made for a command line: it names its interpreter, or reads its arguments or its input. */
function phpDeclaresCliIntent(text: string): boolean {
  return text.startsWith('#!') || /\$arg[vc]\b|\bSTDIN\b|\bgetopt\s*\(/.test(text);
}

/** The directory from which PHP's own server would serve the site of a file. */
export function phpServerDocroot(project: LanguageRunProjectFs, file: string): string | null {
  const text = project.text(file, MAX_PROJECT_MANIFEST_BYTES);
  if (text === null || phpDeclaresCliIntent(text)) return null;
  const docroot = project
    .ancestors(file)
    .flatMap((directory) => [project.path.join(directory, 'public'), directory])
    .find((directory) => project.file(project.path.join(directory, 'index.php')) !== null);
  return docroot === undefined ? null : project.directory(docroot);
}
