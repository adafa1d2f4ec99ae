/*
 * Draws a column of tab buttons with a button below them that begins a post. The open tab comes in
 * as a property and a click on an entry goes out through onSelect, so the rail keeps no tab of its
 * own. Whether something is being written in a tab is asked of the front, once to draw the button
 * and again at the click. The tab then decides what the composer is opened with.
 */
import type { V4Form } from "#records/zidure/form-limits.ts";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Fitted } from "#ui/text/fitted.tsx";
import { Text } from "#ui/text/text.tsx";
import { openV4Composer } from "../composer/open-composer.ts";
import { V4AmberDot } from "../elements/pages/amber-dot.tsx";
import { EchoesMark } from "../elements/posts/echoes-mark.tsx";
import { createPost } from "./create-post.ts";
import styles from "./desk-rail.module.css";
import { publicPages } from "./public-pages.tsx";
import { type PublicTab, publicTabs } from "./zidure-front.ts";

/** What "Create" begins in these tabs. In the others the user chooses. */
const forms: ReadonlyMap<PublicTab, V4Form> = new Map([
  [publicTabs.clips, "clip"],
  [publicTabs.chapters, "chapter"],
]);

interface V4DeskRailProps {
  tab: PublicTab;
  /** Has room for the names of its entries. */
  expanded: boolean;
  /** Something new is among the notifications. */
  unread: boolean;
  onSelect: (tab: PublicTab) => void;
}

/** The tabs of the public side beside a wide window. */
export function V4DeskRail({ tab, expanded, unread, onSelect }: V4DeskRailProps) {
  const lang = useLang();
  const here = usePlace();
  const { front } = here.app.zidure;
  // This answer only serves the drawing, where it disables the button. It can be one click old, so
  // create asks again for itself.
  const writes = useApp(() => front.writesIn(tab));
  async function create(): Promise<void> {
    // Of two quick clicks, the second comes before the first one is drawn.
    if (front.writesIn(tab)) return;
    // A tab that is missing from the map gives undefined, and the composer then opens with no form
    // set. The communities tab goes straight to the composer, so home.posted() isn't called from
    // here after it.
    await attempt(here, () =>
      tab === publicTabs.communities
        ? openV4Composer(here, { chooseCommunity: true })
        : createPost(here, forms.get(tab)),
    );
  }
  // Without room the label isn't drawn, so aria-label is the button's name and the tip shows it.
  // Once expanded the tip is undefined, and React leaves the attribute out.
  const named = (label: string) => ({
    "aria-label": lang.tx(label),
    "data-tip": expanded ? undefined : lang.tx(label),
  });
  return (
    <nav
      className={styles.rail}
      aria-label={lang.tx("Zidure")}
      data-expanded={expanded}
      data-testid="v4-rail"
    >
      <span className={styles.mark} data-tip={lang.tx("Zidure")} data-testid="v4-rail-mark">
        <EchoesMark size={40} logo />
      </span>
      {[...publicPages].map(([one, { label, icons }]) => {
        // Each page brings a pair of icons: the second is for the open tab, the first for the
        // others.
        const icon = <Icon name={icons[one === tab ? 1 : 0]} size={26} />;
        return (
          <button
            key={one}
            type="button"
            className={styles.entry}
            aria-current={one === tab ? "page" : undefined}
            data-testid={`v4-rail-${one}`}
            onClick={() => onSelect(one)}
            {...named(label)}
          >
            {one === publicTabs.notifications && unread ? <V4AmberDot on={icon} /> : icon}
            {expanded && (
              <Fitted from="start">
                <Text>{label}</Text>
              </Fitted>
            )}
          </button>
        );
      })}
      <button
        type="button"
        className={styles.create}
        disabled={writes}
        data-testid="v4-rail-create"
        onClick={() => void create()}
        {...named("Create")}
      >
        <Icon name="add" />
        {expanded && <Text maxLines={1}>Create</Text>}
      </button>
    </nav>
  );
}
