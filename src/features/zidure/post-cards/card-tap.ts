import type { MouseEvent } from "react";

/** Lets a tap anywhere on a card do something. Whatever in it answers to a tap by itself keeps that to itself. */
export function cardTap(onTap: (() => void) | undefined) {
  if (!onTap) return undefined;
  return ({ target }: MouseEvent) => {
    const taken = target instanceof Element && target.closest("button, input, [role=link], [role=slider]");
    if (!taken && getSelection()?.isCollapsed) onTap();
  };
}
