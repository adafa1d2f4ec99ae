import type { Tab } from "#core/tabs.ts";
import { V4HomeMark } from "#features/zidure/elements/pages/home-mark.tsx";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { VelmuraLogo } from "#ui/brand/velmura-logo.tsx";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { HeaderAvatarMenu } from "./header-avatar-menu.tsx";
import styles from "./home-rail.module.css";
import { tabItem } from "./tabs/tab-pages.tsx";

interface HomeRailProps {
  tab: Tab;
  /** The tab fills the window, and the way back stands in place of the menu. */
  back: boolean;
  /** In a narrow window it is hidden rather than unmounted, since a dialog from its menu may still be open. */
  hidden: boolean;
}

/** The tabs at the side of a wide window. */
export function HomeRail({ tab, back, hidden }: HomeRailProps) {
  const offered = useApp(({ home }) => home.tabPages);
  return (
    <nav className={styles.rail} hidden={hidden} data-testid="home-rail">
      {offered.map((one) => (
        <Item key={one} tab={one} selected={one === tab} />
      ))}
      <div className={styles.foot}>
        {back ? (
          <V4HomeMark size={32} testId="rail-to-chats" />
        ) : (
          <HeaderAvatarMenu testId="rail-menu">
            <VelmuraLogo size={32} />
          </HeaderAvatarMenu>
        )}
      </div>
    </nav>
  );
}

function Item({ tab, selected }: { tab: Tab; selected: boolean }) {
  const { home } = useAppState();
  const { glyph, label } = tabItem(tab);
  return (
    <TipButton
      className={styles.item}
      label={label}
      aria-current={selected ? "page" : undefined}
      data-testid={`rail-tab-${tab}`}
      onClick={() => {
        home.show(tab);
        home.showList();
      }}
    >
      <span className={styles.marker} />
      {glyph(selected)}
    </TipButton>
  );
}
