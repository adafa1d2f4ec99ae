/*
 * Shows one conversation and ties its life to a Visit, the object that holds the draft, the
 * selection, the search hits and the attention for this stay. ChatDetailScreen creates the Visit,
 * hands it to everything below through VisitScope, and leaves it when it is replaced or the screen
 * goes. Requests from outside, such as a reply or a jump, are passed to the Visit by effects and
 * then settled in the home. TopBar and Backdrop read the Visit from the scope, so they work only
 * inside it.
 */
import { type PropsWithChildren, useEffect, useMemo, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import type { Transferred } from "#features/media/composing/transferred.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { noClickYet } from "#ui/gestures/no-click-yet.tsx";
import { thinkTwiceMedia } from "#ui/over/dialogs/think-twice.ts";
import { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useInSight } from "#ui/reach.tsx";
import { ChatBackdrop, useSealedPicture } from "#ui/theme/chat-backdrop.tsx";
import { useWayBack } from "#ui/use-way-back.ts";
import { ChatBanners } from "./banners/chat-banners.tsx";
import { ChatBottom } from "./banners/chat-bottom.tsx";
import styles from "./chat-detail-screen.module.css";
import { DropArea } from "./composer/attach/drop-area.tsx";
import type { Drafts } from "./composer/drafts/drafts.ts";
import { ChatHeader } from "./header/chat-header.tsx";
import { MessageList } from "./list/message-list.tsx";
import { HitsBar } from "./search/hits-bar.tsx";
import { useSearchKey } from "./search/search-sheet.tsx";
import { SelectionBar } from "./selection/selection-bar.tsx";
import { Visit } from "./visit.ts";
import { useVisit, useVisitState, VisitScope } from "./visit-scope.tsx";

export interface ChatDetailProps {
  conversation: Conversation;
  /** The next message answers this one. */
  replyTo?: Message | undefined;
  /** The id of the message at which it opens. */
  jumpToId?: string | undefined;
  /** What a search has found in it. */
  found?: readonly Message[] | undefined;
  /** Files that were dropped on its row. */
  dropped?: Transferred | undefined;
  drafts?: Drafts | undefined;
}

/** One conversation, in the home or as a page above another one. */
export function ChatDetailScreen({
  conversation,
  replyTo,
  jumpToId,
  found,
  dropped,
  drafts,
  close,
}: ChatDetailProps & Partial<PageProps>) {
  const app = useAppState();
  const here = usePlace();
  // A new Visit starts whenever one of these four changes. The effects below name `visit` among
  // their dependencies, so they run again for the new one.
  const visit = useMemo(() => new Visit(app, conversation, drafts, here), [app, conversation, drafts, here]);
  const inSight = useInSight();
  const name = useApp(({ contacts }) => contacts.contactDisplay(conversation.contact));
  const deleted = useApp(({ conversations }) => !conversations.has(conversation));

  // The cleanup belongs to the Visit of this run, so a change of conversation leaves the old Visit
  // and not the new one.
  useEffect(() => {
    app.aside("sweep_fail", app.disappearing.sweepExpiredMessages());
    return () => visit.leave();
  }, [app, visit]);
  useEffect(() => app.chatHistory.opened(conversation), [app, conversation]);
  useEffect(() => app.safety.sendCheck.attend(() => thinkTwiceMedia(here)), [app, here]);
  // A chat that is covered by another one isn't in sight, so it pays no attention and its new
  // messages stay unread. What `show` returns serves React as the cleanup for when it is covered.
  useEffect(() => (inSight ? visit.attention.show() : undefined), [visit, inSight]);
  // Settled only here, since the home draws the pane before the code of this screen is there.
  useEffect(() => {
    // Arms the reply before settling it. Settling tells the home that the request is done, so a
    // request must not be settled where it wasn't carried out.
    if (!replyTo) return;
    visit.draft.armReply(replyTo);
    app.home.settlePane("replyTo");
  }, [app, visit, replyTo]);
  useEffect(() => {
    if (!jumpToId) return;
    attempt(new Place(app), () => visit.hits.jumpToMessageId(jumpToId));
    app.home.settlePane("jumpToId");
  }, [app, visit, jumpToId]);
  useEffect(() => {
    // An empty list passes this check, so a search without hits is still shown and settled.
    if (!found) return;
    attempt(new Place(app), () => visit.hits.showHits(found));
    app.home.settlePane("found");
  }, [app, visit, found]);
  useSearchKey(here, visit);
  // `void` keeps the result of the call from React, which would take whatever an effect returns
  // for its cleanup.
  useEffect(() => void app.reruv.hydrateFocus(visit.conversation), [app, visit]);
  // Closes the page when its conversation is deleted. Where no `close` was given, nothing happens
  // here.
  useEffect(() => {
    if (deleted) close?.();
  }, [deleted, close]);

  // The key gives each contact a fresh tree, so local state such as `hasSelected` in TopBar
  // doesn't carry over to the next chat. The effects above lie outside of it and depend on their
  // dependency lists alone.
  return (
    <VisitScope key={conversation.contact.id} value={visit}>
      <DropArea dropped={dropped}>
        <section className={styles.screen} aria-label={name} data-testid="chat-screen">
          <TopBar />
          <div className={styles.body}>
            <Backdrop>
              <div className={styles.column}>
                <HitsBar />
                <ChatBanners />
                <MessageList />
                <ChatBottom />
              </div>
            </Backdrop>
          </div>
        </section>
      </DropArea>
    </VisitScope>
  );
}

function Backdrop({ children }: PropsWithChildren) {
  const { conversation } = useVisitState();
  const picture = useSealedPicture(useApp(({ media }) => media.chatPictures.chatPictureOf(conversation)));
  return <ChatBackdrop picture={picture}>{children}</ChatBackdrop>;
}

/**
 * Swaps the header for the selection bar while messages are picked, and has the way back clear the
 * picks first.
 */
function TopBar() {
  const { selection } = useVisitState();
  const selecting = useVisit(() => selection.selecting);
  const [hasSelected, setHasSelected] = useState(false);
  // Set while rendering, and only once: `hasSelected` never returns to false, so this can't loop.
  // It tells a header that replaces the selection bar, which must ignore an early click, from one
  // that was there from the start.
  if (selecting && !hasSelected) setHasSelected(true);
  // Stands before the early return, since React needs the same hooks in the same order at every
  // render.
  useWayBack(selecting, () => selection.clearPicks());
  if (selecting) return <SelectionBar />;
  return (
    // It takes the place of what was just clicked, and the second half of a slow double click must not call anybody.
    <div ref={hasSelected ? noClickYet : undefined}>
      <ChatHeader />
    </div>
  );
}
