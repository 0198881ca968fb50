/** Drops the entries that were added first until at most `limit` are left. */
export function keepNewest(entries: Set<string> | Map<string, unknown>, limit: number): void {
  for (const oldest of entries.keys()) {
    if (entries.size <= limit) return;
    entries.delete(oldest);
  }
}

/** An id that is there already keeps its place. */
export function remember(ids: Set<string>, id: string, limit: number): void {
  keepNewest(ids.add(id), limit);
}
