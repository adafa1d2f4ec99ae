/** Machines are noisy and differ, so what counts is how two figures of one run compare. */
export function report(what: string, [one, ms]: [string, number], [other, otherMs]: [string, number]): void {
  const show = (name: string, value: number) => `${name} ${value.toFixed(3)} ms`;
  console.log(`${what}: ${(ms / otherMs).toFixed(1)} times (${show(one, ms)}, ${show(other, otherMs)})`);
}

export function median(times: number[]): number {
  return times.sort((a, b) => a - b)[times.length >> 1] ?? 0;
}
