/** Machines are noisy and differ, so what counts is how two figures of one run compare. */
export function report(what: string, [one, ms]: [string, number], [other, otherMs]: [string, number]): void {
  const show = (name: string, value: number) => `${name} ${value.toFixed(3)} ms`;
  console.log(`${what}: ${(ms / otherMs).toFixed(1)} times (${show(one, ms)}, ${show(other, otherMs)})`);
}

/** Two calls in turns, so that both meet the same noise. What counts is the median of each. */
export function compare(
  what: string,
  rounds: number,
  [one, call]: [string, () => void],
  [other, otherCall]: [string, () => void],
): void {
  const [times, otherTimes]: [number[], number[]] = [[], []];
  for (let round = 0; round < rounds; round++) {
    times.push(timeOf(call));
    otherTimes.push(timeOf(otherCall));
  }
  report(what, [one, median(times)], [other, median(otherTimes)]);
}

function timeOf(call: () => void): number {
  const started = performance.now();
  call();
  return performance.now() - started;
}

export function median(times: number[]): number {
  return times.sort((a, b) => a - b)[times.length >> 1] ?? 0;
}
