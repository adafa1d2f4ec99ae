import { type ReactNode, useState } from "react";
import type { V4Form } from "#records/zidure/form-limits.ts";
import { attempt } from "#ui/attempt.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { VelmuraSearchField } from "#ui/text/search-field.tsx";
import { V4HomeMark } from "../elements/pages/home-mark.tsx";
import { TopMark } from "../elements/pages/v4-header.tsx";
import { openOrFind } from "../search/open-direct.ts";
import styles from "./desk-header.module.css";

interface DeskHeaderProps {
  /** Begins the names by which tests find its parts. */
  name: string;
  hint: string;
  /** Finds posts of this form alone. */
  form?: V4Form;
  /** Buttons before the way out. */
  children: ReactNode;
}

/** The bar above a tab of a wide window, with a search that leads to the tab for it. */
export function DeskHeader({ name, hint, form, children }: DeskHeaderProps) {
  const here = usePlace();
  const [text, setText] = useState("");

  function submit(): void {
    const wanted = text.trim();
    if (wanted === "") return;
    setText("");
    const { front } = here.app.zidure;
    void attempt(here, () => openOrFind(here, wanted, () => front.searchFor(wanted, form ? { form } : {})));
  }

  return (
    <header className={styles.bar} data-testid={`${name}-header`}>
      <TopMark />
      <div className={styles.capsule}>
        <VelmuraSearchField
          hint={hint}
          value={text}
          onChange={setText}
          onSubmit={submit}
          testId={`${name}-search`}
        />
      </div>
      {children}
      <V4HomeMark />
    </header>
  );
}
