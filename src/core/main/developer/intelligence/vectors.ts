/** A vector of length 1 with the same direction, so that the product of two tells how close they are. Null for no vector. */
export function unitVector(value: unknown, dimensions: number): Float32Array | null {
  if (!Array.isArray(value) || value.length !== dimensions || !value.every(Number.isFinite)) return null;
  const numbers = value as readonly number[];
  const length = Math.sqrt(numbers.reduce((sum, number) => sum + number * number, 0));
  const scale = length > 0 && Number.isFinite(length) ? 1 / length : 0;
  return Float32Array.from(numbers, (number) => number * scale);
}

/** Of the query and the vector that begins at `from`. Four sums that don't wait for each other are quicker than one. */
export function product(vectors: Float32Array, from: number, query: Float32Array): number {
  const { length } = query;
  const whole = length - (length % 4);
  let [first, second, third, fourth] = [0, 0, 0, 0];
  for (let at = 0; at < whole; at += 4) {
    first += vectors[from + at]! * query[at]!;
    second += vectors[from + at + 1]! * query[at + 1]!;
    third += vectors[from + at + 2]! * query[at + 2]!;
    fourth += vectors[from + at + 3]! * query[at + 3]!;
  }
  for (let at = whole; at < length; at += 1) first += vectors[from + at]! * query[at]!;
  return first + second + third + fourth;
}
