/** A vector of length 1 with the same direction, so that the product of two tells how close they are. Null for no vector. */
export function unitVector(value: unknown, dimensions: number): Float32Array | null {
  if (!Array.isArray(value) || value.length !== dimensions || !value.every(Number.isFinite)) return null;
  const numbers = value as readonly number[];
  const length = Math.sqrt(numbers.reduce((sum, number) => sum + number * number, 0));
  const scale = length > 0 && Number.isFinite(length) ? 1 / length : 0;
  return Float32Array.from(numbers, (number) => number * scale);
}
