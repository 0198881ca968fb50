/** A comment that never closes runs to the end. */
export function stripXmlComments(text: string): string {
  return text.replace(/<!--[\s\S]*?(?:-->|$)/g, '');
}

const TEXT_OR_COMMENT =
  /"""[\s\S]*?(?:"""|$)|"(?:[^"\\\n]|\\.)*"?|'(?:[^'\\\n]|\\.)*'?|(\/\/.*|\/\*[\s\S]*?(?:\*\/|$))/g;

/** For Java, Kotlin and Groovy. Quoted texts stay, since addresses and file patterns look like comments. */
export function stripCLikeComments(text: string): string {
  return text.replace(TEXT_OR_COMMENT, (found, comment?: string) =>
    comment === undefined ? found : comment.replace(/[^\n]+/g, ' '),
  );
}
