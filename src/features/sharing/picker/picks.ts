/** The ids of the chats that are ticked. */
export interface Picks {
  readonly ids: ReadonlySet<string>;
  /** The last change has stopped at the limit. */
  readonly atLimit: boolean;
}

export function allPicked({ ids }: Picks, some: readonly string[]): boolean {
  return some.length > 0 && some.every((id) => ids.has(id));
}

/** For one chat, a circle or all that are shown: unticks them when all are ticked, else ticks as many as `most` allows. */
export function toggled(picks: Picks, some: readonly string[], most = Infinity): Picks {
  const ids = new Set(picks.ids);
  const unticks = allPicked(picks, some);
  for (const id of some) {
    if (unticks) ids.delete(id);
    else if (!ids.has(id) && ids.size >= most) return { ids, atLimit: true };
    else ids.add(id);
  }
  return { ids, atLimit: false };
}
