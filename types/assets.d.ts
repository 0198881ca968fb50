/** Style sheets are collected into the page's one sheet by the build. */
declare module '*.css';
/** Icons and other markup, bundled as text. */
declare module '*.svg' {
  const text: string;
  export default text;
}
/** The package has types, but its list of exports does not lead to them. */
declare module 'emmet' {
  // oxlint-disable-next-line typescript/consistent-type-imports -- A declared module may import no path otherwise.
  const emmet: typeof import('../node_modules/emmet/dist/index.js');
  export = emmet;
}
/** The half of the PDF renderer that parses. It is imported for its effect. */
declare module 'pdfjs-dist/build/pdf.worker.mjs';
