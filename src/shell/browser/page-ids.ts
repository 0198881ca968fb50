let lastPage = 0;

/** Pages of windows, hidden pages and views are counted together. */
export function nextPageId(): number {
  return ++lastPage;
}
