/*
 * Shows the legal documents as one settings page, with a tab for each of them. The chosen tab is
 * kept as state in the screen and keys the body, so a switch mounts a new body, which loads its
 * own document and then puts the page back to its top. When a document can't be loaded, an alert
 * takes its place and the tabs stay usable.
 */
import { useLayoutEffect, useRef, useState } from "react";
import { websiteOf } from "#build";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { useAppState } from "#ui/app-scope.tsx";
import { GradientText } from "#ui/elements/buttons/gradient.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { scrollable } from "#ui/scrollable.ts";
import { Text } from "#ui/text/text.tsx";
import { useRead } from "#ui/use-read.ts";
import { type LegalDoc, legalDocuments } from "./legal-documents.ts";
import styles from "./legal-screen.module.css";

/** The privacy policy and the terms of use, beginning with `doc`. */
export function LegalScreen({ doc }: { doc: LegalDoc }) {
  // `doc` only gives the first tab. A later change of the prop doesn't move the reader.
  const [shown, show] = useState(doc);
  const tabs = (Object.keys(legalDocuments) as LegalDoc[]).map((name) => (
    <button
      key={name}
      type="button"
      className={styles.tab}
      aria-pressed={name === shown}
      onClick={() => show(name)}
    >
      <Text>{legalDocuments[name].label}</Text>
    </button>
  ));
  return (
    <div className={styles.screen}>
      <PageScaffold
        column="lists"
        appBar={<VelmuraAppBar title="Legal" bottom={<div className={styles.tabs}>{tabs}</div>} />}
      >
        <Body key={shown} doc={shown} />
      </PageScaffold>
    </div>
  );
}

function Body({ doc }: { doc: LegalDoc }) {
  const { busy, value: read } = useRead(async () => (await legalDocuments[doc].load()).default, [doc]);

  const article = useRef<HTMLElement>(null);
  // This runs again once the document has arrived, because before that there is no article from
  // which to find the page. As a layout effect it moves the page before the new text is painted.
  useLayoutEffect(() => {
    const page = read && article.current?.closest("main");
    if (!page) return;
    // The one before may have been read to its end.
    page.scrollTop = 0;
    scrollable(page);
  }, [read]);

  if (!read)
    return (
      <div className={styles.instead}>
        {busy ? <ProgressRing size={22} label="Loading…" /> : <Fallback />}
      </div>
    );
  return (
    <article ref={article} className={styles.document} data-selectable>
      <GradientText as="h2">{read.title ?? "Velmura"}</GradientText>
      {read.blocks.map(({ t, x = "" }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a document never changes
        <Text key={index} verbatim as={t === "h2" ? "h3" : "p"} data-block={t}>
          {x}
        </Text>
      ))}
    </article>
  );
}

function Fallback() {
  // Without a website the alert ends after its first sentence.
  const site = websiteOf(useAppState().program.build);
  const elsewhere = site ? ` It is always available at ${site}/privacy and ${site}/terms.` : "";
  return (
    <Text
      as="p"
      role="alert"
      selectable
    >{`This build could not read its own copy of the policy.${elsewhere}`}</Text>
  );
}
