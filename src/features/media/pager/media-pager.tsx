/*
 * Shows a list of photos and videos one at a time, under a header that a tap hides or brings back.
 * The screen holds the list and its index in state; the pager inside it changes them by handing
 * functions to `setList`, for turning a page, for a deletion and for an expiry. The stage asks for
 * its pages by index, and each page reports taps and zooming back up. When no item is left, the
 * screen closes itself.
 */
import { useEffect, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { mediaKindLabel } from "../viewer/info-rows.ts";
import type { DeleteMedia } from "../viewer/menu-verbs.ts";
import { MediaViewerHeader } from "../viewer/viewer-header.tsx";
import { ViewerPage } from "../viewer/viewer-page.tsx";
import styles from "./media-pager.module.css";
import { listAt, type PagerList, turnedBy, without } from "./pager-list.ts";
import { hasLeft, PagerPage } from "./pager-page.tsx";
import { PagerStage } from "./pager-stage.tsx";

export interface MediaPagerProps {
  /** In the order in which they are shown. */
  items: readonly Message[];
  /**
   * May lie outside the list, as `listAt` clamps it: -1, for a tapped item that isn't among those
   * listed, becomes 0.
   */
  initialIndex: number;
  /** Without its chat, an item can't be downloaded. */
  convoOf: (message: Message) => Conversation | undefined;
  onDelete?: DeleteMedia | undefined;
}

/** The black page on which the user goes through photos and videos. It closes when the last one has left it. */
export function MediaPagerScreen({ items, initialIndex, close, ...rest }: MediaPagerProps & PageProps) {
  // Taken from the props once. Later changes of `items` don't reach the open pager.
  const [list, setList] = useState(() => listAt(items, initialIndex));
  const message = list.items[list.index];
  // Closing waits for an effect, as it mustn't happen during a render. Until then an empty page
  // stands here.
  useEffect(() => {
    if (!message) close();
  }, [close, message]);
  if (!message) return <ViewerPage label="Photos and videos">{null}</ViewerPage>;
  return <Pager list={list} setList={setList} message={message} {...rest} />;
}

interface PagerProps extends Pick<MediaPagerProps, "convoOf" | "onDelete"> {
  list: PagerList;
  setList: (change: (list: PagerList) => PagerList) => void;
  /** The one in sight. */
  message: Message;
}

function Pager({ list, setList, message, convoOf, onDelete }: PagerProps) {
  const { clock } = useAppState();
  const [chrome, setChrome] = useState(true);
  const [zoomed, setZoomed] = useState(false);
  const { index, items, turned } = list;
  const convo = convoOf(message);
  // 0 stands for no expiry. Other times are converted from the shared clock to this device's,
  // which the timer below goes by.
  const { expiresAt, left } = useApp((app) => ({
    expiresAt: message.expiresAt > 0 ? app.connection.fromShared(message.expiresAt) : 0,
    left: hasLeft(app, convo, message),
  }));
  // Works on the latest list and not on the one rendered, so two quick steps from index 2 end at
  // 4.
  const go = (step: number) => setList((last) => turnedBy(last, step));
  const drop = () => setList((last) => without(last, message));

  // Has a timer just for the item in sight. Turning the page stops it and sets one for the next
  // item, if that expires.
  useEffect(() => {
    const timer =
      expiresAt > 0 ? clock.at(expiresAt, () => setList((last) => without(last, message))) : undefined;
    return () => timer?.stop();
  }, [clock, expiresAt, message, setList]);

  // Hidden controls are inert, so that the keyboard can't reach them. An item that has left may
  // still be in sight as a notice, and the header then gets no message to act on.
  const header = (
    <div className={styles.chrome} inert={!chrome}>
      <MediaViewerHeader
        message={left ? undefined : message}
        counter={items.length > 1 ? `${index + 1}/${items.length}` : undefined}
        onDeleted={drop}
        convo={convo}
        onDelete={onDelete}
      />
    </div>
  );
  return (
    <ViewerPage label="Photos and videos" header={header}>
      <PagerStage
        count={items.length}
        zoomed={zoomed}
        controls={chrome}
        onTab={() => setChrome(true)}
        go={go}
        index={index}
        turned={turned}
      >
        {(at, current) => {
          // The cast holds as long as the stage asks for indexes below `count`.
          const item = items[at] as Message;
          const conversation = convoOf(item);
          // The key names the contact too, so that equal message ids from different chats don't
          // share a page.
          return {
            key: `${conversation?.contact.id}/${item.id}`,
            label: mediaKindLabel(item),
            testId: `pager-${item.id}`,
            content: (
              <PagerPage
                message={item}
                conversation={conversation}
                current={current}
                showControls={chrome}
                onTap={() => setChrome((shown) => !shown)}
                onZoom={setZoomed}
              />
            ),
          };
        }}
      </PagerStage>
    </ViewerPage>
  );
}
