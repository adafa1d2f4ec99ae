import { type CSSProperties, createContext, type ReactElement, type ReactNode, useContext } from "react";
import styles from "./app-bar.module.css";
import { HomeMarkButton } from "./brand/home-mark-button.tsx";
import { BackButton } from "./elements/buttons/back-button.tsx";
import type { Words } from "./language/lang.ts";
import { usePlace } from "./over/place-scope.tsx";
import { Text, worded } from "./text/text.tsx";

/** The id of the element with the page's title, by which the page is named. */
export const PageTitle = createContext<string | undefined>(undefined);

interface VelmuraAppBarProps {
  /** An element where it is more than a text, as a `FilterTitle` is. */
  title?: Words | ReactElement;
  /** In place of the way back. */
  leading?: ReactNode;
  /** Buttons at its end. */
  actions?: ReactNode;
  /** Shown below the title row, as part of the bar. */
  bottom?: ReactNode;
  /** Whether it has a way back, where there is one. */
  back?: boolean;
  /** Whether it has a way home. */
  home?: boolean;
  /** Has room for a title of two lines. */
  tall?: boolean;
  /** For a page that isn't in the colours of the theme. */
  style?: Pick<CSSProperties, "background" | "color">;
  testId?: string;
}

/** The top of every page. */
export function VelmuraAppBar({
  title,
  leading,
  actions,
  bottom,
  back = true,
  home = true,
  tall = false,
  style,
  testId,
}: VelmuraAppBarProps) {
  const { layer, leave } = usePlace();
  // Without the event of the tap, which would count as the page's answer.
  const wayBack = back && leave && <BackButton onClick={() => leave()} />;
  const first = leading ?? wayBack;
  const Title = title ? "h1" : "span";
  // Only in the main layer: from a layer above it, such as the lock, there must be no way home.
  const showsMark = home && leave && layer === "main";
  return (
    <header className={styles.bar} style={style} data-testid={testId}>
      <div className={styles.row} data-tall={tall}>
        {first && <div className={styles.leading}>{first}</div>}
        <Title id={useContext(PageTitle)} className={styles.title}>
          {isWords(title) ? <Text {...worded(title)} maxLines={2} /> : title}
        </Title>
        {actions}
        {showsMark && <HomeMarkButton />}
      </div>
      {bottom}
    </header>
  );
}

function isWords(title: Words | ReactElement | undefined): title is Words {
  return typeof title === "string" || Array.isArray(title);
}
