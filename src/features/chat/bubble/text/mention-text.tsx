import {
  createContext,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  useContext,
  useMemo,
} from "react";
import type { Conversation } from "#records/conversation.ts";
import { canCopy, type Message } from "#records/message.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { InlineFooterText } from "#ui/text/inline-footer-text.tsx";
import { Text } from "#ui/text/text.tsx";
import { HandleAvatar } from "../handle-avatar.tsx";
import styles from "./mention-text.module.css";
import { openExternalLink } from "./open-link.ts";
import { inBlocks, mayMention, type Span, textSpans } from "./text-spans.ts";

const MentionedIn = createContext<Conversation | undefined>(undefined);
const WrittenIn = createContext<Message | undefined>(undefined);

interface MentionTextProps {
  message: Message;
  conversation: Conversation;
  /** Stands at the end of the last line. */
  footer: ReactNode;
}

/** What somebody wrote, with its mentions and links. */
export function MentionText({ message, conversation, footer }: MentionTextProps) {
  const { text, mine, viewOnce } = message;
  const Spans = mayMention(text) ? SpansInChat : SpansOf;
  const spans = (
    <WrittenIn value={message}>
      <Spans text={text} conversation={conversation} />
    </WrittenIn>
  );
  return (
    <div className={styles.text} dir="auto" data-mine={mine} data-selectable={canCopy(message) && !viewOnce}>
      {isEndless(text) ? (
        <>
          {/* biome-ignore lint/a11y: the keyboard scrolls it */}
          <div className={styles.endless} tabIndex={0} onKeyDown={keepEndKey}>
            {spans}
          </div>
          <InlineFooterText footer={footer} />
        </>
      ) : (
        <InlineFooterText footer={footer}>{spans}</InlineFooterText>
      )}
    </div>
  );
}

/** Whether a text is so long that it gets its own scroll box, or it would push all other messages out of reach. */
function isEndless(text: string): boolean {
  const characters = 10_000;
  const lines = 300;
  return (
    text.length > characters ||
    (text.length > lines && text.split(/[\n\r\f\v\u0085\u2028\u2029]/).length > lines)
  );
}

/** The End key scrolls this text rather than the whole conversation. */
function keepEndKey(press: KeyboardEvent): void {
  if (press.key === "End") press.stopPropagation();
}

/** Separate, so that only texts which may hold a mention subscribe to changes of names. */
function SpansInChat({ text, conversation }: { text: string; conversation: Conversation }) {
  const names = useApp(({ contacts }) => [
    conversation.group?.name ?? "",
    ...contacts.mentionHandleToAccount(conversation).keys(),
  ]);
  return (
    <MentionedIn value={conversation}>
      <SpansOf text={text} names={names} />
    </MentionedIn>
  );
}

/** `mention` is the :Handle as it was written. */
function MentionAvatar({ mention }: { mention: string }) {
  const conversation = useContext(MentionedIn);
  const handle = mention.slice(1).toLowerCase();
  const account = useApp(
    ({ contacts }) => conversation && contacts.mentionHandleToAccount(conversation).get(handle),
  );
  return <HandleAvatar account={account} label={mention} size={15} />;
}

/** `names` holds the group's name first, then the handles. */
function SpansOf({ text, names }: { text: string; names?: readonly string[] }) {
  const { links } = useAppState().program;
  return useMemo(() => {
    const [groupName = "", ...handles] = names ?? [];
    const spans = textSpans(text, links, { handles, groupName });
    return isEndless(text) ? inBlocks(spans).map(drawnBlock) : spans.map(drawn);
  }, [text, links, names]);
}

function drawnBlock(spans: Span[], place: number): ReactNode {
  return (
    <span key={place} className={styles.block}>
      {spans.map(drawn)}
    </span>
  );
}

function drawn(span: Span, place: number): ReactNode {
  if (span.kind === "plain") return span.text;
  if (span.kind === "link") return <Link key={place} url={span.url} written={span.text} />;
  return (
    <b key={place} className={styles.mention}>
      <span className={styles.sign} data-of={span.kind}>
        {span.kind === "person" ? <MentionAvatar mention={span.text} /> : <Icon name="groups" size={10} />}:
      </span>
      <Text verbatim>{span.text.slice(1)}</Text>
    </b>
  );
}

const middleButton = 1;

function Link({ url, written }: { url: string; written: string }) {
  const here = usePlace();
  const message = useContext(WrittenIn);
  function open(click: MouseEvent): void {
    click.preventDefault();
    openExternalLink(here, url, message);
  }
  return (
    // A fixed direction, so that a bidi control before the link can't make it read as another address.
    <a
      className={styles.link}
      dir="ltr"
      href={url}
      target="_blank"
      rel="noopener noreferrer"
      draggable={false}
      // A double click opens one tab.
      data-once
      onClick={open}
      onAuxClick={(click) => click.button === middleButton && open(click)}
    >
      <Text verbatim>{written}</Text>
    </a>
  );
}
