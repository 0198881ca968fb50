import {
  isSkillsRegistrySkill,
  SKILLS_REGISTRY_POLICY,
  type SkillsRegistrySkill,
} from '#contracts/shared/agent-registries/skills.ts';
import type { RegistryScope } from '#contracts/shared/agent-registries/names.ts';
import { parseRegistryDocument, registryFile, RegistryStore, type RegistryKind } from '../registries/documents.ts';

export const SKILLS_REGISTRY: RegistryKind<SkillsRegistrySkill> = {
  folder: 'agent-skills-registry',
  projectRequired: 'skills_registry_project_required',
  member: 'skills',
  policy: SKILLS_REGISTRY_POLICY,
  maxEntries: SKILLS_REGISTRY_POLICY.skills,
  isEntry: isSkillsRegistrySkill,
};

export function skillsRegistryFile(dataDirectory: string, scope: RegistryScope, projectKey: string | null): string {
  return registryFile(SKILLS_REGISTRY, dataDirectory, scope, projectKey);
}

export function parseSkillsRegistryDocument(text: string): readonly SkillsRegistrySkill[] | null {
  return parseRegistryDocument(text, SKILLS_REGISTRY);
}

export class SkillsRegistryStore extends RegistryStore<SkillsRegistrySkill> {
  constructor(file: string) {
    super(file, SKILLS_REGISTRY);
  }
}
