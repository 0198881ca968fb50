import { stripXmlComments } from './comments.ts';
import { MAX_SOLUTION_PROJECTS } from './limits.ts';

/** Their projects build a program without saying so. */
const EXECUTABLE_SDKS: ReadonlySet<string> = new Set([
  'microsoft.net.sdk.web',
  'microsoft.net.sdk.worker',
  'microsoft.net.sdk.blazorwebassembly',
  'aspire.apphost.sdk',
]);

const OUTPUT_TYPE = /<OutputType(?:\s[^<>]*)?>\s*([^\s<]+)\s*<\/OutputType\s*>/gi;
const PROJECT_SDK = /<Project\s(?:[^<>]*\s)?Sdk\s*=\s*"([^"]*)"/i;
const CLASSIC_PROJECT = /^[ \t\uFEFF]*Project\("\{[0-9a-f-]+\}"\)\s*=\s*"[^"\n]*"\s*,\s*"([^"\n]*\.csproj)"/gim;
const XML_PROJECT = /<Project\s(?:[^<>]*\s)?Path\s*=\s*"([^"]*\.csproj)"/gi;

/** Whether a .NET project builds a program, under every condition that it names. */
export function csprojIsExecutable(text: string): boolean {
  const project = stripXmlComments(text);
  const outputTypes = Array.from(project.matchAll(OUTPUT_TYPE), ([, type = '']) => type.toLowerCase());
  if (outputTypes.length > 0) return outputTypes.every((type) => type === 'exe' || type === 'winexe');
  const [sdk = ''] = (PROJECT_SDK.exec(project)?.[1] ?? '').split('/');
  return EXECUTABLE_SDKS.has(sdk.trim().toLowerCase());
}

/** The C# projects of a solution, relative to it and with "/" between their parts. */
export function solutionProjectPaths(text: string, format: 'sln' | 'slnx'): string[] {
  const declared = format === 'sln' ? text.matchAll(CLASSIC_PROJECT) : stripXmlComments(text).matchAll(XML_PROJECT);
  const paths = new Set<string>();
  for (const [, path = ''] of declared) {
    paths.add(path.trim().replaceAll('\\', '/'));
    if (paths.size === MAX_SOLUTION_PROJECTS) break;
  }
  return [...paths];
}
