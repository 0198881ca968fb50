import { stripCLikeComments, stripXmlComments } from './comments.ts';
import { MAX_POM_PLUGINS } from './limits.ts';

const JAVA_QUALIFIED_NAME = String.raw`[\p{L}_$][\p{L}\p{N}_$]*(?:\.[\p{L}_$][\p{L}\p{N}_$]*)*`;
const WHOLE_NAME = new RegExp(`^${JAVA_QUALIFIED_NAME}$`, 'u');
const MAIN_CLASS = new RegExp(String.raw`\bmainClass\s*(?:=|\.set\()\s*["'](${JAVA_QUALIFIED_NAME})["']`, 'u');
const MAIN_CLASS_NAME = new RegExp(String.raw`\bmainClassName\s*=\s*["'](${JAVA_QUALIFIED_NAME})["']`, 'u');
const APPLICATION_PLUGIN = /\b(?:id\s*(?:\(\s*)?|apply\s*(?:\(\s*)?plugin\s*[:=]\s*)["']application["']/;

/** The main class of a Gradle script that applies the application plugin. */
export function gradleApplicationMainClass(text: string): string | null {
  const script = stripCLikeComments(text);
  const plugins = /\bplugins\s*\{([^{}]*)\}/.exec(script)?.[1] ?? '';
  const isApplication =
    APPLICATION_PLUGIN.test(script) || plugins.split('\n').some((line) => /^application\s*;?$/.test(line.trim()));
  if (!isApplication) return null;
  return (MAIN_CLASS.exec(script) ?? MAIN_CLASS_NAME.exec(script))?.[1] ?? null;
}

/** The main class that a POM gives the exec plugin. */
export function mavenExecMainClass(text: string): string | null {
  const pom = stripXmlComments(text);
  for (const plugin of elements(pom, 'plugin').take(MAX_POM_PLUGINS)) {
    if (!/<artifactId>\s*exec-maven-plugin\s*<\/artifactId>/.test(plugin)) continue;
    const [written] = elements(plugin, 'mainClass');
    const property = /^\$\{([\w.-]+)\}$/.exec(written?.trim() ?? '')?.[1];
    const name = (property === undefined ? written : mavenProperty(pom, property))?.trim();
    if (name !== undefined && WHOLE_NAME.test(name)) return name;
  }
  return null;
}

function mavenProperty(pom: string, name: string): string | undefined {
  const [value] = elements(pom, 'properties').flatMap((properties) => elements(properties, name));
  return value;
}

/** The contents of the elements of one name that have no attributes. */
function* elements(xml: string, name: string): Generator<string> {
  const [opening, closing] = [`<${name}>`, `</${name}>`];
  let start = xml.indexOf(opening);
  while (start !== -1) {
    const end = xml.indexOf(closing, start);
    if (end === -1) return;
    yield xml.slice(start + opening.length, end);
    start = xml.indexOf(opening, end);
  }
}

/** Newer versions of Java also start a main method that is not static, or takes nothing. */
export function javaDeclaresMainMethod(text: string): boolean {
  return /\bvoid\s+main\s*\(\s*(?:\)|(?:final\s+)?(?:java\.lang\.)?String\b)/.test(stripCLikeComments(text));
}
