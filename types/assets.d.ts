/** Style sheets are collected into the page's one sheet by the build. */
declare module '*.css';
/** Icons and other markup, bundled as text. */
declare module '*.svg' {
  const text: string;
  export default text;
}
