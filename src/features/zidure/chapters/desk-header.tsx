/*
 * Draws a bar with a search field for long posts, and places its children between the field and
 * the home mark. The typed text is kept here until it is submitted. It is then offered to
 * openDirect, and goes on to the search, limited to chapters, when that opens nothing.
 */
import { type ReactNode, useState } from "react";
import { usePlace } from "#ui/over/place-scope.tsx";
import { VelmuraSearchField } from "#ui/text/search-field.tsx";
import { V4HomeMark } from "../elements/home-mark.tsx";
import { TopMark } from "../elements/v4-header.tsx";
import { openDirect } from "../search/open-direct.ts";
import styles from "./desk-header.module.css";

/** The bar above the shelves, with a search that leads to the tab for it. */
export function DeskHeader({ children }: { children: ReactNode }) {
  const here = usePlace();
  const [text, setText] = useState("");

  function submit(): void {
    const wanted = text.trim();
    // Blank input does nothing, and the spaces stay in the field.
    if (wanted === "") return;
    setText("");
    if (!openDirect(here, wanted)) here.app.zidure.front.searchFor(wanted, { form: "chapter" });
  }

  return (
    <header className={styles.bar} data-testid="v4-chapters-header">
      <TopMark />
      <div className={styles.capsule}>
        <VelmuraSearchField
          hint="Search Chapters"
          value={text}
          onChange={setText}
          onSubmit={submit}
          testId="v4-chapters-search"
        />
      </div>
      {children}
      <V4HomeMark />
    </header>
  );
}
