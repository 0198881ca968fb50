interface Refusal {
  readonly ok: false;
  readonly code: string;
  readonly reason: string;
}

/** The success of an operation on a view record or a buffer. Its refusal is thrown, as the code and the reason. */
export function accepted<Result extends { readonly ok: true } | Refusal>(result: Result): Exclude<Result, Refusal> {
  if (!result.ok) throw new Error(`${result.code}: ${result.reason}`);
  return result as Exclude<Result, Refusal>;
}
