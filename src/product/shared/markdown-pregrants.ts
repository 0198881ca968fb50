/**
 * The Markdown rules of the product's own packages that run on every workspace's documents without a person's choice.
 * Each entry has a stored binding's members but `kind` and `owner`. There is none while the build ships no such package.
 */
export const PRODUCT_MARKDOWN_PREGRANTS: { readonly signed: true; readonly entries: readonly object[] } = {
  signed: true,
  entries: [],
};
