/*
 * Holds in memory the declared points and the latest verdicts on each plugin. `declare` fills the
 * first map; `admit` judges a plugin's rows by the schema of their point and fills the second;
 * `deliver` joins the two for the point's owner. A point must be declared before rows for it are
 * admitted: an earlier refusal stays until the plugin is admitted again.
 */
import { pluginValueMatches } from '#contracts/plugin-api/contracts/value-matching.ts';
import { freezeData, payloadDataIssue } from './payloads.ts';
import { declareExtensionPoint, type ExtensionPoint, type ExtensionPointAnswer } from './points.ts';

export interface Contribution {
  readonly point: string;
  readonly payload: unknown;
}

/**
 * A refused verdict has no rows. An admitted one has an empty reason and detail.
 */
interface Verdict {
  readonly point: string;
  /** "partial": the rows that match the schema were taken. */
  readonly status: 'admitted' | 'partial' | 'refused';
  readonly reason: string;
  readonly detail: string;
  readonly rows: readonly unknown[];
}

export interface ContributionOutcome extends Verdict {
  /** It differs from the plugin's last outcome for this point. */
  readonly changed: boolean;
}

export type ContributionDelivery =
  | { readonly ok: true; readonly rows: readonly { readonly pluginId: string; readonly rows: readonly unknown[] }[] }
  | { readonly ok: false; readonly code: string; readonly detail: string };

/** The declared points, and what each plugin contributes to them. */
export class PluginContributionRegistry {
  readonly #points = new Map<string, ExtensionPoint>();
  /**
   * By plugin id. A map keeps the place of a key that is set again, so an updated plugin keeps its
   * position in deliveries; one that was forgotten comes back at the end.
   */
  readonly #admissions = new Map<string, readonly Verdict[]>();

  declare(input: unknown, declaredBy: string): ExtensionPointAnswer {
    const answer = declareExtensionPoint(this.#points, input, declaredBy);
    if (answer.ok) this.#points.set(answer.declaration.id, answer.declaration);
    return answer;
  }

  manifestBoundPoints(): Required<ExtensionPoint>[] {
    // The test with `in` relies on `declareExtensionPoint` leaving the key out when none is given.
    return [...this.#points.values()].filter((point): point is Required<ExtensionPoint> => 'manifestKey' in point);
  }

  /**
   * Null means that no verdicts are held. A plugin whose contributions were all refused still has
   * a list.
   */
  admissionOf(pluginId: string): readonly Verdict[] | null {
    return this.#admissions.get(pluginId) ?? null;
  }

  /** Replaces what the plugin contributed before. */
  admit(pluginId: string, contributions: readonly Contribution[]): { readonly points: readonly ContributionOutcome[] } {
    // Read before the map is overwritten; otherwise each verdict would be compared with itself and
    // none would count as changed.
    const before = this.admissionOf(pluginId) ?? [];
    const verdicts = contributions.map((contribution) => this.#judge(contribution));
    // Refused verdicts are kept too, so that the same refusal is recognised the next time.
    if (verdicts.length > 0) this.#admissions.set(pluginId, verdicts);
    else this.forget(pluginId);
    // Rows are not compared. If "2 of 5 rows" fail twice, the outcome is unchanged even when they
    // are other rows; "3 of 5" is a change.
    const isKnown = ({ point, status, detail }: Verdict): boolean =>
      before.some((last) => last.point === point && last.status === status && last.detail === detail);
    return { points: verdicts.map((verdict) => ({ ...verdict, changed: !isKnown(verdict) })) };
  }

  deliver(point: string, owner: string): ContributionDelivery {
    const declared = this.#points.get(point);
    if (!declared) return { ok: false, code: 'contribution_point_unknown', detail: `${point} is not declared` };
    if (declared.owner !== owner) {
      return { ok: false, code: 'contribution_point_owner_scope', detail: `${owner} does not own ${point}` };
    }
    // A verdict without rows yields no entry, so a plugin that was refused does not appear in the
    // delivery at all.
    const rows = [...this.#admissions].flatMap(([pluginId, verdicts]) =>
      verdicts.flatMap((verdict) =>
        verdict.point === point && verdict.rows.length > 0 ? { pluginId, rows: verdict.rows } : [],
      ),
    );
    return { ok: true, rows };
  }

  forget(pluginId: string): void {
    this.#admissions.delete(pluginId);
  }

  #judge({ point, payload }: Contribution): Verdict {
    const refused = (reason: string, detail: string): Verdict => ({
      point,
      status: 'refused',
      reason,
      detail,
      rows: [],
    });
    const declared = this.#points.get(point);
    if (!declared) return refused('unknown-point', `${point} is not declared`);
    // This goes before the schema match and the copy, so both see plain data alone. A function in
    // a row would make the copy throw; here it becomes a refusal.
    const issue = payloadDataIssue(payload);
    if (issue !== null) return refused('payload', issue);
    if (!Array.isArray(payload)) return refused('payload', 'a contribution is a list of rows');
    const rows = freezeData(payload.filter((row) => pluginValueMatches(row, declared.schema)));
    // An empty list lands here as well: none of none is missing, so it is admitted with no rows.
    if (rows.length === payload.length) return { point, status: 'admitted', reason: '', detail: '', rows };
    const detail = `${payload.length - rows.length} of ${payload.length} rows do not match the point's schema`;
    // Of 5 rows with 3 matching, the detail says "2 of 5" and the 3 are kept as partial. With none
    // matching the whole contribution is refused.
    return rows.length === 0 ? refused('schema', detail) : { point, status: 'partial', reason: 'schema', detail, rows };
  }
}
