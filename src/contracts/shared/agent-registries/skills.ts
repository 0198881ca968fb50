/** Agents' skills: small folders of texts, each with an entry file. */
import { isReservedDeviceName } from '../files/portable-path.ts';
import { utf8Length } from '../json/utf8.ts';
import { hasOnlyDataMembers } from '../records/members.ts';
import { distinct, having, listOf, oneOf, shape, text, type Tested } from '../records/shapes.ts';
import { isRegistryName, REGISTRY_AGENTS } from './names.ts';

/**
 * The limit on a skill's bytes is for its texts together, so 32 files cannot have 256 KiB each.
 */
export const SKILLS_REGISTRY_POLICY = Object.freeze({
  schema: 1,
  bytes: 2 * 1024 * 1024,
  skills: 64,
  filesPerSkill: 32,
  skillBytes: 256 * 1024,
  pathChars: 256,
  pathDepth: 8,
});

export const SKILLS_REGISTRY_TARGETS = REGISTRY_AGENTS;
export type SkillsRegistryTarget = (typeof SKILLS_REGISTRY_TARGETS)[number];

/**
 * The comparison is exact: 'skill.md' does not count as the entry.
 */
export const SKILL_ENTRY_FILE = 'SKILL.md';

/**
 * No segment starts with a dot or hyphen, which rules out "..", ".git" and names that look like
 * options. The length is at most 1 + 63 = 64.
 */
const SEGMENT = /^[A-Za-z0-9_][A-Za-z0-9._-]{0,63}$/;

export function isSkillsRegistryPath(value: unknown): value is string {
  if (typeof value !== 'string' || value.length > SKILLS_REGISTRY_POLICY.pathChars) return false;
  // An empty path and a leading, trailing or doubled slash each give an empty segment, which the
  // pattern refuses.
  const segments = value.split('/');
  return (
    segments.length <= SKILLS_REGISTRY_POLICY.pathDepth &&
    segments.every((segment) => SEGMENT.test(segment) && !isReservedDeviceName(segment))
  );
}

/**
 * This bounds one text; the sum over the files is checked with the whole skill.
 */
const isFile = shape({ path: isSkillsRegistryPath, text: text(0, SKILLS_REGISTRY_POLICY.skillBytes) });
export type SkillsRegistryFile = Tested<typeof isFile>;

const isFrame = shape({
  id: isRegistryName,
  name: isRegistryName,
  targets: distinct(listOf(oneOf(...SKILLS_REGISTRY_TARGETS), 0, SKILLS_REGISTRY_TARGETS.length)),
  files: listOf(isFile, 1, SKILLS_REGISTRY_POLICY.filesPerSkill),
});
export type SkillsRegistrySkill = Tested<typeof isFrame>;

/** Some systems tell no "a" from "A", and no file can lie where another needs a folder. */
function canLieTogether(files: readonly SkillsRegistryFile[]): boolean {
  const paths = files.map(({ path }) => path.toLowerCase());
  const known = new Set(paths);
  // Looks for a listed file among the path's parent folders: 'docs/guide' is refused if 'docs' is
  // a file. Index 0 is skipped because nothing comes before it.
  const isInFile = (path: string): boolean =>
    path.split('/').some((_segment, index, segments) => index > 0 && known.has(segments.slice(0, index).join('/')));
  // The set is smaller than the list when two paths differ in case alone, such as 'Docs/a' and
  // 'docs/a'.
  return known.size === paths.length && !paths.some(isInFile);
}

export const isSkillsRegistrySkill = having(isFrame, (skill) => {
  const { files } = skill;
  return (
    hasOnlyDataMembers(skill) &&
    files.some(({ path }) => path === SKILL_ENTRY_FILE) &&
    canLieTogether(files) &&
    files.reduce((sum, file) => sum + utf8Length(file.text), 0) <= SKILLS_REGISTRY_POLICY.skillBytes
  );
});
