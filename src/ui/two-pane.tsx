import { createContext, type ReactNode, useContext, useMemo } from "react";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { useMedia } from "./use-media.ts";

const twoPaneMin = 700;

/** Whether the window has room for two panes, and for sheets as popups. */
export function useWideWindow(): boolean {
  return useMedia(`(min-width: ${twoPaneMin}px)`);
}

export interface TwoPane {
  /** The conversation beside the list. */
  readonly openId: string | undefined;
  readonly open: (
    conversation: Conversation,
    how?: { jumpToId?: string | undefined; replyTo?: Message },
  ) => void;
  readonly closePane: () => void;
}

const TwoPaneContext = createContext<TwoPane | undefined>(undefined);

/** Around a home that shows a conversation beside the list, `when` it has room for that. */
export function TwoPaneScope({
  when = true,
  openId,
  open,
  closePane,
  children,
}: TwoPane & { when?: boolean; children: ReactNode }) {
  const panes = useMemo(() => ({ openId, open, closePane }), [openId, open, closePane]);
  return <TwoPaneContext value={when ? panes : undefined}>{children}</TwoPaneContext>;
}

/** Where there are two panes, a conversation opens in the one beside the list. Elsewhere it is a page of its own. */
export function useTwoPane(): TwoPane | undefined {
  return useContext(TwoPaneContext);
}
