import { type ReactNode, useCallback, useMemo, useRef, useState } from "react";
import type { PublicEcho } from "#records/zidure/public-echo.ts";
import { BackButton } from "#ui/elements/buttons/back-button.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { Text } from "#ui/text/text.tsx";
import { Waiting } from "../elements/pages/waiting.tsx";
import type { EchoQuoteData } from "../post-cards/quote-data.ts";
import { ReplyComposer } from "./reply-composer.tsx";
import styles from "./thread.module.css";
import type { ThreadNode } from "./thread-node.ts";
import { ThreadPost } from "./thread-post.tsx";
import { type ThreadRow, threadOf } from "./thread-rows.ts";
import { useShortPost } from "./use-short-post.ts";

const longestReply = 4000;

/** Gives what went wrong, if anything did. */
type Sending = (parent: string, text: string) => Promise<string | undefined>;

export interface ThreadPostAs {
  /** The user's @handle, if they have one. */
  readonly voice: PublicEcho | undefined;
  /** Lets the user change who they post as. Nothing leaves it as it is. */
  choose(asVoice: boolean): Promise<boolean | undefined>;
  readonly send: Sending;
}

export interface ThreadCommentActions<Node> {
  canRemove(node: Node): boolean;
  /** Gives what went wrong, if anything did. */
  remove(node: Node): Promise<string | undefined>;
  report(node: Node): Promise<void>;
}

export interface ThreadDeeds<Node> {
  /** Views follow it, since likes change with every tap. */
  likesOf: (node: Node) => { liked: boolean; likes: number };
  onLike: (node: Node) => Promise<void>;
  /** Where posts can carry others. */
  onOpenQuote?: (quote: EchoQuoteData) => void;
  /** For moderators: a post was held down. */
  onModerate?: ((node: Node) => void) | undefined;
  /** Without them, a reply can only be copied. */
  actions?: ThreadCommentActions<Node>;
}

interface ThreadPageProps<Node> extends ThreadDeeds<Node> {
  title: string;
  rootId: string;
  /** All that there is, the root among them. */
  nodes: readonly Node[];
  /** They are still being fetched. A reply can be begun, and sent once they are there. */
  waiting?: boolean;
  /** The user has come to write: the field has the cursor. Otherwise the keys scroll. */
  writes?: boolean;
  /** Stands in the place of the composer when nobody can reply. */
  closedNote?: string | undefined;
  /** The user's mark there. */
  myTag: string | undefined;
  /** The user's own @handle, where they can only reply under that. */
  home?: PublicEcho | undefined;
  onSend: Sending;
  postAs?: ThreadPostAs | undefined;
  /** The menu of the root. */
  menu?: ReactNode;
  /** Where the root is a reply itself: whom it answers. */
  above?: ReactNode;
}

/** A post with all its replies, and a field for one's own. */
export function ThreadPage<Node extends ThreadNode>({
  title,
  rootId,
  nodes,
  waiting = false,
  writes = false,
  closedNote,
  myTag,
  home,
  onSend,
  postAs,
  menu,
  above,
  ...deeds
}: ThreadPageProps<Node>) {
  const lang = useLang();
  const { leave } = usePlace();
  const [folded, setFolded] = useState<ReadonlySet<string>>(new Set());
  const post = useShortPost(`reply/${rootId}`, longestReply);
  const composer = useRef<HTMLDivElement>(null);
  const { count, root, rows } = useMemo(() => threadOf(nodes, rootId, folded), [nodes, rootId, folded]);
  const items = useMemo(() => (root ? [root, ...rows] : []), [root, rows]);
  /** What was there when the user sent a reply, until that is there as well and comes into sight. */
  const [before, setBefore] = useState<ReadonlySet<string>>();
  const [scrollTo, setScrollTo] = useState<{ item: ThreadRow<Node> }>();
  const sent = before && rows.find(({ node }) => node.mine && !before.has(node.id));
  if (sent) {
    setBefore(undefined);
    setScrollTo({ item: sent });
  }

  const fold = useCallback((id: string) => {
    setFolded((last) => {
      const next = new Set(last);
      if (!next.delete(id)) next.add(id);
      return next;
    });
  }, []);

  function replyTo({ id, tag, voice }: ThreadNode): void {
    post.change({ answers: id === rootId ? undefined : { id, tag, voice } });
    composer.current?.querySelector("textarea")?.focus();
  }

  const thenShow =
    (send: Sending): Sending =>
    async (parent, text) => {
      setBefore(new Set(nodes.map(({ id }) => id)));
      const refusal = await send(parent, text);
      if (refusal) setBefore(undefined);
      else setFolded((last) => new Set([...last].filter((id) => id !== parent)));
      return refusal;
    };

  const counted = lang.plural(count, "1 reply", `${count} replies`);
  const bar = (
    <div className={styles.bar}>
      <BackButton data-testid="thread-page-back" onClick={() => leave?.()} />
      <Text verbatim as="h1" maxLines={1} className={styles.pageTitle} data-testid="thread-page-title">
        {waiting ? title : `${title} · ${counted}`}
      </Text>
      {menu}
    </div>
  );
  const foot = closedNote ? (
    <Text as="p" className={styles.closed} data-testid="thread-closed">
      {closedNote}
    </Text>
  ) : (
    <div ref={composer}>
      <ReplyComposer
        rootId={rootId}
        post={post}
        myTag={myTag}
        home={home}
        waiting={waiting}
        autofocus={writes}
        onSend={thenShow(onSend)}
        postAs={postAs && { ...postAs, send: thenShow(postAs.send) }}
      />
    </div>
  );
  return (
    <PageScaffold appBar={bar} bottomBar={foot}>
      <div className={styles.list} data-testid="thread-page-list">
        {above}
        {root ? (
          <RowsInSight<ThreadRow<Node>>
            name="Replies"
            items={items}
            keyOf={({ node }) => node.id}
            scrollTo={scrollTo}
            steady
          >
            {(row, tabIndex) => (
              <ThreadPost
                row={row}
                isRoot={row.node.id === rootId}
                closed={closedNote !== undefined}
                tabIndex={tabIndex}
                onFold={fold}
                onReply={replyTo}
                deeds={deeds}
              />
            )}
          </RowsInSight>
        ) : waiting ? (
          <Waiting />
        ) : (
          <Text as="p" className={styles.gone}>
            Gone.
          </Text>
        )}
      </div>
    </PageScaffold>
  );
}
