/** The skills as one plugin in one window may see and change them. */
import { hash } from 'node:crypto';
import { SKILL_ENTRY_FILE, type SkillsRegistrySkill } from '#contracts/shared/agent-registries/skills.ts';
import type { RegistryScope } from '#contracts/shared/agent-registries/names.ts';
import type {
  RegistryAnswer,
  SkillsRegistryRead,
  SkillsRegistryRow,
  SkillsRegistrySnapshot,
} from '#contracts/shared/channels/agents/registries.ts';
import { codedError } from '../../plugin-host/services/contract.ts';
import { withEntry, type RegistryStore } from '../registries/documents.ts';
import { skillsRegistryDescription } from './description.ts';

export interface SkillsRegistryOwnerPorts {
  readonly machine: RegistryStore<SkillsRegistrySkill>;
  /** Null without a project. */
  readonly project: RegistryStore<SkillsRegistrySkill> | null;
  assertCurrent(): void;
}

/**
 * The row carries file paths but not their texts. A skill without its entry file gets the
 * description of an empty text.
 */
function rowOf(scope: RegistryScope, { id, name, targets, files }: SkillsRegistrySkill): SkillsRegistryRow {
  const entry = files.find(({ path }) => path === SKILL_ENTRY_FILE);
  const description = skillsRegistryDescription(entry?.text ?? '');
  return { scope, id, name, description, targets, files: files.map(({ path }) => path) };
}

/**
 * Joins the machine's store and, if there is one, the project's. Reading goes straight to the
 * stores; changes pass `assertCurrent` along, so that the store can check the caller during the
 * replacement.
 */
export class SkillsRegistryOwner {
  readonly #ports: SkillsRegistryOwnerPorts;

  constructor(ports: SkillsRegistryOwnerPorts) {
    this.#ports = ports;
  }

  assertCurrent(): void {
    this.#ports.assertCurrent();
  }

  inspect(): SkillsRegistrySnapshot {
    const { machine, project } = this.#ports;
    const found = (
      [
        ['machine', machine],
        ['project', project],
      ] as const
    ).flatMap(([scope, store]) => {
      // Without a project there is no store to read, and the scope is left out altogether.
      const snapshot = store?.read();
      return snapshot ? [{ scope, snapshot }] : [];
    });
    const documents = found.map(({ scope, snapshot: { status, digest } }) => ({ scope, status, digest }));
    // The hash covers scope, status and digest of each document. It changes when either document
    // does, or when a project's document joins, so an equal generation means the same state. A
    // document without a value adds no rows but still counts in the hash.
    return {
      generation: hash('sha256', JSON.stringify(documents), 'base64url'),
      documents,
      rows: found.flatMap(({ scope, snapshot }) => (snapshot.value ?? []).map((skill) => rowOf(scope, skill))),
    };
  }

  /**
   * An unknown id is an answer, while the project scope without a project throws from `#storeOf`.
   */
  read(scope: RegistryScope, id: string): SkillsRegistryRead {
    const skill = this.#storeOf(scope)
      .read()
      .value?.find((one) => one.id === id);
    return skill ? { ok: true, skill } : { ok: false, code: 'skills_registry_skill_unknown' };
  }

  /**
   * Replaces the store's whole list, with this skill worked into what is there now. `expected`
   * goes to the store unchanged, and its answer is the caller's.
   */
  async save(scope: RegistryScope, expected: string | null, skill: SkillsRegistrySkill): Promise<RegistryAnswer> {
    const store = this.#storeOf(scope);
    return await store.replace(expected, withEntry(store.read().value ?? [], skill), () => this.assertCurrent());
  }

  /**
   * An unknown id is no error here: the list is handed to the store with the same skills in it.
   */
  async remove(scope: RegistryScope, expected: string | null, id: string): Promise<RegistryAnswer> {
    const store = this.#storeOf(scope);
    const rest = (store.read().value ?? []).filter((skill) => skill.id !== id);
    return await store.replace(expected, rest, () => this.assertCurrent());
  }

  /**
   * Any scope but `machine` means the project, so a missing project is reported and never falls
   * back to the machine's skills.
   */
  #storeOf(scope: RegistryScope): RegistryStore<SkillsRegistrySkill> {
    const store = scope === 'machine' ? this.#ports.machine : this.#ports.project;
    if (!store) throw codedError('skills_registry_project_required', 'A project is required');
    return store;
  }
}
