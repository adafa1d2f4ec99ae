/** How the user looks at those in a call. */
export interface StageView {
  readonly pinned?: string | undefined;
  /** The pin follows whoever shares a screen, and not the user's choice. */
  readonly autoPinned: boolean;
  /** Nothing but the pinned member is shown. */
  readonly fullStage: boolean;
  readonly seenSharers: readonly string[];
}

export const wholeStage: StageView = { autoPinned: false, fullStage: false, seenSharers: [] };

const unpinned = { pinned: undefined, autoPinned: false, fullStage: false };

/**
 * Follows who is there and who shares a screen. Whoever begins to share is pinned, unless the user has chosen somebody. Gives the
 * same view when nothing has changed.
 */
export function reconciled(
  view: StageView,
  members: readonly string[],
  sharers: readonly string[],
): StageView {
  const { autoPinned, pinned, seenSharers } = view;
  const isLost =
    pinned !== undefined && (!members.includes(pinned) || (autoPinned && !sharers.includes(pinned)));
  const begun = sharers.findLast((member) => !seenSharers.includes(member));
  const isSeen = begun === undefined && seenSharers.length === sharers.length;
  if (!isLost && isSeen) return view;
  const kept = isLost ? { ...view, ...unpinned } : view;
  const follows = begun !== undefined && members.includes(begun) && (!kept.pinned || kept.autoPinned);
  return { ...kept, ...(follows && { pinned: begun, autoPinned: true }), seenSharers: [...sharers] };
}

export function togglePin(view: StageView, member: string): StageView {
  return { ...view, ...unpinned, pinned: view.pinned === member ? undefined : member };
}

export function enterFullStage(view: StageView, member: string): StageView {
  const autoPinned = view.autoPinned && view.pinned === member;
  return { ...view, pinned: member, autoPinned, fullStage: true };
}
