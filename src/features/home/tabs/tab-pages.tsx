/*
 * Ties each tab to its page, label and icon, and keeps the visited pages mounted. `tabItem` gives
 * the label and icon to whatever draws the tabs, while `TabPages` draws the pages from the same
 * table. Chats is there from the start; others join when first shown and aren't removed, so they
 * keep their state.
 */
import { type ComponentType, memo, useState } from "react";
import { type Tab, tabs } from "#core/tabs.ts";
import type { VelmuraTabItem } from "#ui/elements/choosers/tab-bar.tsx";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import { type TextKey, tr } from "#ui/language/tr.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import { SightScope } from "#ui/reach.tsx";
import { ChatsScreen } from "../chats/chats-screen.tsx";
import { CallsTabMark } from "./calls-tab-mark.tsx";
import { DottedEchoesMark } from "./dotted-echoes-mark.tsx";
import { ShopScreen } from "./shop-screen.tsx";
import styles from "./tab-pages.module.css";

/**
 * These three are imported on demand, which keeps their code out of the start. Chats and Shop are
 * imported directly.
 */
const CallsScreen = lazyView(() => import("#features/calls/log/calls-screen.tsx"), "CallsScreen");
const EchoesShell = lazyView(() => import("#features/zidure/front/echoes-shell.tsx"), "EchoesShell");
const FilesScreen = lazyView(() => import("./files-screen.tsx"), "FilesScreen");

/**
 * The table below is a `Record` over `Tab`, so a new tab doesn't compile until it has an entry.
 */
interface TabPage {
  Page: ComponentType;
  label: TextKey;
  glyph: VelmuraTabItem["glyph"];
}

const icons = (outlined: IconName, filled: IconName) => (selected: boolean) => (
  <Icon name={selected ? filled : outlined} />
);

/** A feature puts its page in the place of the empty one. */
const pages: Record<Tab, TabPage> = {
  [tabs.chats]: { Page: ChatsScreen, label: "nav_chats", glyph: icons("chatBubbleOutline", "chatBubble") },
  [tabs.calls]: {
    Page: CallsScreen,
    label: "nav_calls",
    glyph: (selected) => <CallsTabMark selected={selected} />,
  },
  [tabs.echoes]: { Page: EchoesShell, label: "nav_echoes", glyph: () => <DottedEchoesMark /> },
  [tabs.data]: { Page: FilesScreen, label: "nav_data", glyph: icons("storageOutlined", "storage") },
  [tabs.shop]: { Page: ShopScreen, label: "nav_shop", glyph: icons("shoppingCartOutlined", "shoppingCart") },
};

/** How the bar and the rail show a tab. */
export function tabItem(tab: Tab): Pick<VelmuraTabItem, "glyph" | "label"> {
  // Translated at each call and not when the module loads, so that the table holds just the key.
  return { glyph: pages[tab].glyph, label: tr(pages[tab].label) };
}

/** All tabs on top of each other. One is drawn, and its code loaded, when it is first shown; then it stays as it was. */
export const TabPages = memo(function TabPages({ shown }: { shown: Tab }) {
  const [opened, setOpened] = useState<readonly Tab[]>([tabs.chats]);
  // Setting state while rendering makes React render again before anything is shown. The check
  // ends that: from Chats to Calls the list grows to both, and going back changes nothing.
  if (!opened.includes(shown)) setOpened([...opened, shown]);
  return (
    <div className={styles.stack}>
      {Object.values(tabs).map((tab) => {
        // Each tab has its `div` from the start, but it stays empty until the tab is opened.
        // `SightScope` tells a mounted page whether it is in sight.
        const { Page } = pages[tab];
        return (
          <div key={tab} className={styles.page} data-shown={tab === shown}>
            <SightScope shown={tab === shown}>{opened.includes(tab) && <Page />}</SightScope>
          </div>
        );
      })}
    </div>
  );
});
