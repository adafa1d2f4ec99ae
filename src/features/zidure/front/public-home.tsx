import { useCallback, useEffect, useMemo, useRef, useState } from "react";
import { tabs } from "#core/tabs.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { VelmuraTabBar } from "#ui/elements/choosers/tab-bar.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { PlaceScope } from "#ui/over/place-scope.tsx";
import { useTwoPane } from "#ui/two-pane.tsx";
import { V4AmberDot } from "../elements/pages/amber-dot.tsx";
import { DeskContext } from "./desk.ts";
import { V4DeskRail } from "./desk-rail.tsx";
import { V4DeskTab } from "./desk-tab.tsx";
import { V4Loader } from "./onboarding/v4-loader.tsx";
import styles from "./public-home.module.css";
import { publicPages } from "./public-pages.tsx";
import { useShownWidth } from "./use-shown-width.ts";
import { areaOf, type PublicTab, publicTabs } from "./zidure-front.ts";

const narrowestDesk = 600;
const narrowestLabels = 888;
/** Room for a rail with labels, a column, and a panel beside it. */
const narrowestPanels = 1184;

/**
 * The tabs of the public side, above a bar or beside a rail. They keep their position in the element tree in both layouts,
 * or React would reset their state.
 */
export function PublicHome() {
  const app = useAppState();
  const { front } = app.zidure;
  const ground = useRef<HTMLDivElement>(null);
  const { tab, shown, unread, covered, loader } = useApp(({ home, pages, zidure }) => ({
    tab: zidure.front.tab,
    shown: home.tab === tabs.echoes,
    unread: zidure.activity.bellDot && zidure.front.tab !== publicTabs.notifications,
    covered: pages.inArea(areaOf(zidure.front.tab)).length > 0,
    loader: home.tab === tabs.echoes && zidure.front.echoesLoaderDue,
  }));
  const width = useShownWidth(ground, shown);
  const wide = useTwoPane() && width >= narrowestDesk;
  // Before that, nobody can tell which tabs fit.
  const isMeasured = width > 0;
  const [opened, setOpened] = useState<readonly PublicTab[]>([tab]);
  if (!opened.includes(tab)) setOpened([...opened, tab]);

  useEffect(() => front.start(), [front]);
  useEffect(() => {
    app.pages.bringToFront(shown ? areaOf(tab) : undefined);
    return () => app.pages.bringToFront(undefined);
  }, [app, shown, tab]);
  // A page that is open in such a tab stays in front, with what is written there, until it is closed.
  useEffect(() => {
    if (isMeasured && !wide && !covered && publicPages.get(tab)?.onlyWide) front.select(publicTabs.clips);
  }, [covered, front, isMeasured, tab, wide]);

  const toTop = useCallback(() => {
    const scroller = ground.current?.querySelector("[data-shown=true] [data-scrolls]");
    scroller?.scrollTo({ top: 0, behavior: "smooth" });
  }, []);
  const select = (next: PublicTab) => {
    // `front.tab` and not `tab`: the second of two quick taps comes before what the first one has chosen is drawn.
    if (next !== front.tab) return front.select(next);
    void app.pages.backToStart(areaOf(next));
    toTop();
  };
  const loaderEnded = useCallback(() => front.loaderEnded(), [front]);
  const hasPanels = wide && width >= narrowestPanels;
  const desk = useMemo(() => ({ wide, hasPanels, toTop }), [wide, hasPanels, toTop]);

  const inBar = [...publicPages].filter(([, { onlyWide }]) => !onlyWide);
  return (
    <DeskContext value={desk}>
      <div
        ref={ground}
        className={styles.home}
        // While another tab of the home is in front, its column would be too narrow for what is laid out here.
        style={{ width: shown ? undefined : width }}
        data-wide={wide}
        data-testid={wide ? "v4-desk" : "v4-phone"}
      >
        {wide && (
          <PlaceScope area={areaOf(tab)}>
            <V4DeskRail tab={tab} expanded={width >= narrowestLabels} unread={unread} onSelect={select} />
          </PlaceScope>
        )}
        <div className={styles.tabs}>
          {[...publicPages].map(
            ([one, page]) =>
              isMeasured &&
              opened.includes(one) && (
                <V4DeskTab
                  key={one}
                  tab={one}
                  shown={one === tab}
                  page={page}
                  wide={wide}
                  hasPanels={hasPanels}
                />
              ),
          )}
        </div>
        {!wide && !covered && (
          <VelmuraTabBar
            selected={inBar.findIndex(([one]) => one === tab)}
            onSelect={(index) => select(inBar[index]?.[0] ?? publicTabs.clips)}
            items={inBar.map(([one, { label, icons }]) => ({
              label,
              testId: `v4-tab-${one}`,
              glyph: (selected) => <Icon name={icons[selected ? 1 : 0]} />,
              badge: (icon) => (one === publicTabs.notifications && unread ? <V4AmberDot on={icon} /> : icon),
            }))}
          />
        )}
        {loader && <V4Loader onDone={loaderEnded} />}
      </div>
    </DeskContext>
  );
}
