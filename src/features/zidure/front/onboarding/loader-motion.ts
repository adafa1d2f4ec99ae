const waves = [0, 1, 2] as const;

/** How far each wave of the emblem has come, from 0 to 1, after this share of the loader's time. */
export function wavesAt(time: number): number[] {
  return waves.map((wave) => 1 - (1 - within((time - 0.14 * wave) / 0.2)) ** 3);
}

/** How much the loader hides of what lies below it. */
export function fadeAt(time: number): number {
  const gone = within((time - 0.77) / 0.23);
  return 1 - gone * gone * (3 - 2 * gone);
}

function within(share: number): number {
  return Math.min(Math.max(share, 0), 1);
}
