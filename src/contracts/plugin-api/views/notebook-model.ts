import { isRecord } from '../../shared/records/members.ts';

/**
 * A cell as the workbench shows it. Its other members, such as outputs, are the plugin's: they stay as they are, and a
 * cell that the person adds has none.
 */
export interface PluginNotebookCell {
  readonly source: string;
  /** By name or id. Without one the cell is plain text. */
  readonly language?: string;
  readonly [member: string]: unknown;
}

/** What a notebook serializer makes of a file's text. A model of another shape has the file shown as text. */
export interface PluginNotebookModel {
  readonly cells: readonly PluginNotebookCell[];
  readonly [member: string]: unknown;
}

export function isPluginNotebookModel(value: unknown): value is PluginNotebookModel {
  return isRecord(value) && Array.isArray(value['cells']) && value['cells'].every(isCell);
}

function isCell(value: unknown): boolean {
  if (!isRecord(value) || typeof value['source'] !== 'string') return false;
  return value['language'] === undefined || typeof value['language'] === 'string';
}
