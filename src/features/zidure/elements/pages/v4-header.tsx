import type { ReactNode } from "react";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { Text } from "#ui/text/text.tsx";
import { useDesk } from "../../front/desk.ts";
import { EchoesMark } from "../posts/echoes-mark.tsx";
import { V4HomeMark } from "./home-mark.tsx";
import styles from "./v4-header.module.css";

interface V4HeaderProps {
  title?: string;
  /** The title for screen readers, where others see it beside the page. */
  label?: string | undefined;
  /** Buttons before the way out. */
  children?: ReactNode;
  testId?: string;
}

/** The bar above a tab of the public side. Its emblem leads back to the top. */
export function V4Header({ title = "", label, children, testId = "v4-header" }: V4HeaderProps) {
  return (
    <header className={styles.bar} data-testid={testId}>
      <TopMark />
      <Text
        as={title || label ? "h1" : "span"}
        maxLines={1}
        {...(label && { label })}
        className={styles.title}
        data-testid="v4-header-title"
      >
        {title}
      </Text>
      {children}
      <V4HomeMark />
    </header>
  );
}

export function TopMark() {
  const { toTop } = useDesk();
  return (
    <TipButton className={styles.mark} label="Zidure" data-testid="v4-mark" onClick={toTop}>
      <EchoesMark size={40} logo testId="v4-echoes-mark" />
    </TipButton>
  );
}
