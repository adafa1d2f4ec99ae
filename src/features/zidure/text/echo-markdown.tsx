import {
  type CSSProperties,
  type KeyboardEvent,
  memo,
  type ReactNode,
  type SyntheticEvent,
  useRef,
} from "react";
import { orNone } from "#core/or-none.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./echo-markdown.module.css";
import { type Mark, type MarkKind, type Piece, readMarkdown } from "./markdown.ts";
import { openEchoLink } from "./open-echo-link.tsx";

/** What leads to a hashtag or an @handle. */
const wordLink = /^velmura-(freq|voice):(.*)$/s;

interface EchoMarkdownProps {
  text: string;
  /** Of its paragraphs. */
  size: number;
  /** What a tap beside its links does. */
  onTap?: (() => void) | undefined;
  /** Has its hashtags and mentions lead to their pages. */
  linkify?: boolean;
  /** Of a post. Whoever has taken an @handle since isn't meant by it. */
  postedAt?: number | undefined;
}

/** The Markdown of a public post. It has no live links and loads no pictures, so that only a tap leads out of Velmura. */
export const EchoMarkdown = memo(function EchoMarkdown({
  text,
  size,
  onTap,
  linkify = false,
  postedAt,
}: EchoMarkdownProps) {
  const { zidure } = useAppState();
  const here = usePlace();
  /** When the pointer went down. */
  const markedBefore = useRef("");

  function open(address: string): void {
    const [, kind, name = ""] = (linkify && wordLink.exec(address)) || [];
    // A stranger can write such a link by hand, with a name that can't be decoded.
    if (kind === "freq") void zidure.ways.openFrequency(here, orNone(() => decodeURIComponent(name)) ?? "");
    else if (kind === "voice") void zidure.ways.showProfile(here, name, { writtenAt: postedAt });
    else if (!zidure.ways.openShared(here, address, postedAt))
      void attempt(here, () => openEchoLink(here, address));
  }

  function follow(event: SyntheticEvent): boolean {
    const link = event.target instanceof Element && event.target.closest<HTMLElement>("[data-leads]");
    if (!link) return false;
    event.stopPropagation();
    open(link.dataset.leads ?? "");
    return true;
  }

  function tap(event: SyntheticEvent): void {
    const marked = String(getSelection() ?? "");
    // Whoever has just marked a part of a link wants to copy it.
    if ((marked && marked !== markedBefore.current) || follow(event) || !onTap || marked) return;
    event.stopPropagation();
    onTap();
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the links in it take the focus and the keys
    <div
      className={styles.text}
      style={{ "--size": size } as CSSProperties}
      dir="auto"
      data-selectable
      data-testid="echo-markdown"
      onPointerDown={() => {
        markedBefore.current = String(getSelection() ?? "");
      }}
      onClick={tap}
      onKeyDown={(press: KeyboardEvent) => press.key === "Enter" && follow(press)}
    >
      {drawn(zidure.texts.of(text, linkify, readMarkdown))}
    </div>
  );
});

function drawn(pieces: readonly Piece[]): ReactNode[] {
  // biome-ignore lint/suspicious/noArrayIndexKey: the pieces of a text never change
  return pieces.map((piece, at) => (typeof piece === "string" ? piece : <Marked key={at} mark={piece} />));
}

const tags: Partial<
  Record<
    MarkKind,
    "p" | "h3" | "h4" | "h5" | "h6" | "blockquote" | "ul" | "li" | "strong" | "em" | "del" | "code" | "tr"
  >
> = {
  paragraph: "p",
  // A post stands below the titles of its page.
  h1: "h3",
  h2: "h4",
  h3: "h5",
  h4: "h6",
  quote: "blockquote",
  bullets: "ul",
  item: "li",
  strong: "strong",
  em: "em",
  del: "del",
  code: "code",
  row: "tr",
};

function Marked({ mark }: { mark: Mark }) {
  const { kind, pieces, address = "", align, start } = mark;
  const inside = drawn(pieces);
  const Tag = tags[kind];
  if (Tag) return <Tag>{inside}</Tag>;
  switch (kind) {
    case "break":
      return <br />;
    case "rule":
      return <hr />;
    case "codeBlock":
      return <pre>{inside}</pre>;
    case "numbers":
      return <ol start={start}>{inside}</ol>;
    case "table":
      return (
        <div className={styles.table}>
          <table>
            <tbody>{inside}</tbody>
          </table>
        </div>
      );
    case "headCell":
      return <th style={{ textAlign: align }}>{inside}</th>;
    case "cell":
      return <td style={{ textAlign: align }}>{inside}</td>;
    case "image":
      return <LinkChip address={address} label={String(pieces[0])} />;
    default:
      return <Link address={address}>{inside}</Link>;
  }
}

function Link({ address, children }: { address: string; children: ReactNode }) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: an anchor could be dragged or opened beside the question
    <span role="link" tabIndex={0} className={styles.link} data-leads={address} data-once>
      {children}
    </span>
  );
}

/** Stands for a picture on another server, which would learn who reads the post. */
function LinkChip({ address, label }: { address: string; label: string }) {
  const host = URL.canParse(address) ? new URL(address).host : "";
  return (
    // biome-ignore lint/a11y/useSemanticElements: as above
    <span
      role="link"
      tabIndex={0}
      className={styles.chip}
      data-leads={address}
      data-once
      data-testid="link-chip"
    >
      <Icon name="image" size={14} />
      {label && (
        <Text verbatim maxLines={1}>
          {label}
        </Text>
      )}
      {(host || !label) && (
        <Text verbatim maxLines={1} className={styles.host}>
          {label ? `· ${host}` : host || "image"}
        </Text>
      )}
    </span>
  );
}
