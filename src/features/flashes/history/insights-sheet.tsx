import { type ReactNode, useId, useState } from "react";
import { useAppData } from "#ui/app-scope.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { EmojiGlyph } from "#ui/emoji/emoji-glyph.tsx";
import { SheetCloseButton } from "#ui/over/sheets/corner-close.tsx";
import { SheetGrabber } from "#ui/over/sheets/sheets.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./insights-sheet.module.css";

const tabs = ["Viewed", "Replied", "Reacted"] as const;

/** Who has seen one of the user's Flashes, and who has answered it. */
export function InsightsSheet({ id }: { id: string }) {
  const [tab, setTab] = useState<(typeof tabs)[number]>("Viewed");
  const group = useId();
  const item = useAppData(({ flashes }) => flashes.list.byId(id));
  const { reactions = new Map<string, string>(), repliers = [], viewers = [] } = item ?? {};
  const pages: Record<typeof tab, ReactNode> = {
    Viewed: <Names of={viewers} none="No views yet" />,
    Replied: <Names of={repliers} none="No replies yet" />,
    Reacted: <Names of={[...reactions.keys()]} emoji={reactions} none="No reactions yet" />,
  };
  return (
    <div className={styles.sheet} data-testid="vazad-insights">
      <SheetGrabber />
      <div className={styles.title}>
        <Text as="h2">Vazad insights</Text>
        <SheetCloseButton />
      </div>
      <div className={styles.tabs} role="tablist">
        {tabs.map((one) => (
          <button
            key={one}
            type="button"
            className={styles.tab}
            role="tab"
            aria-selected={one === tab}
            aria-controls={group}
            onClick={() => setTab(one)}
          >
            <Text>{one}</Text>
          </button>
        ))}
      </div>
      <div id={group} className={styles.page} role="tabpanel" data-scrolls>
        {pages[tab]}
      </div>
    </div>
  );
}

interface NamesProps {
  of: readonly string[];
  /** With what each of them reacted. */
  emoji?: ReadonlyMap<string, string>;
  none: string;
}

function Names({ emoji, none, of }: NamesProps) {
  if (of.length === 0) return <Text className={styles.none}>{none}</Text>;
  return (
    <ul className={styles.names}>
      {of.map((name) => (
        <li key={name}>
          {!emoji && <Icon name="person" size={20} />}
          <Text verbatim maxLines={1} className={styles.name}>
            {name}
          </Text>
          {emoji && <EmojiGlyph emoji={emoji.get(name) ?? ""} size={20} />}
        </li>
      ))}
    </ul>
  );
}
