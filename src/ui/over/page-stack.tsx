/*
 * Draws a screen with its opened pages on top, for a whole layer or for a named area within one.
 * Both take their open pages from the app's state and hand them to the same stack, which keeps its
 * own list of what is drawn, so that a closed page can finish its animation. Each page gets a
 * place and a fault boundary of its own.
 */
import { type AnimationEvent, type ComponentType, type ReactNode, useEffect, useState } from "react";
import type { LayerName } from "#core/layer-order.ts";
import type { Page } from "#core/pages.ts";
import { useApp, useAppState } from "../app-scope.tsx";
import { showFailure } from "../attempt.ts";
import { VelmuraButton } from "../elements/buttons/buttons.tsx";
import { Reach } from "../reach.tsx";
import { FaultBoundary } from "./fault-boundary.tsx";
import { SnackPlace } from "./notices/snack-place.tsx";
import styles from "./page-stack.module.css";
import { PlaceScope, usePlace } from "./place-scope.tsx";

/** The screen of a layer and the pages above it. */
export function PageStack({ layer, Screen }: { layer: LayerName; Screen: ComponentType }) {
  const app = useAppState();
  const stack = useApp(({ pages }) => pages.stack).filter((page) => page.layer === layer);
  // Pages live in the app's state, not in this component, so they are closed when it unmounts or
  // its layer changes.
  useEffect(() => () => app.pages.closeLayer(layer), [app, layer]);
  return (
    <PlaceScope layer={layer}>
      <StackedPages stack={stack}>
        <Screen />
      </StackedPages>
      <SnackPlace layer={layer} />
    </PlaceScope>
  );
}

/**
 * A part of a screen with pages of its own: those that are opened with its name cover nothing else, and wait there while
 * another area is in front.
 */
export function PageArea({ name, children }: { name: string; children: ReactNode }) {
  const app = useAppState();
  const stack = useApp(({ pages }) => pages.inArea(name));
  useEffect(() => () => app.pages.closeArea(name), [app, name]);
  return (
    <PlaceScope area={name}>
      <StackedPages stack={stack}>{children}</StackedPages>
    </PlaceScope>
  );
}

/** What lies on top of each other. Covered ones stay as they were, out of reach. */
function StackedPages({ stack, children }: { stack: readonly Page[]; children: ReactNode }) {
  const here = usePlace();
  // A page that was closed is still seen while it fades.
  const [drawn, draw] = useState<readonly Page[]>(stack);
  const opened = stack.filter((page) => !drawn.includes(page));
  // Setting state while rendering makes React render again at once, before the children. The
  // second pass finds nothing new, which ends the loop.
  if (opened.length > 0) draw([...drawn, ...opened]);

  // Judges a view by the pages above it that are still open; those that are fading don't count.
  // With A below B, an open B covers A, and also hides it unless B is `over`. Once B is closed, A
  // is within reach again while B still fades.
  const under = (above: readonly Page[]) => {
    const open = above.filter((page) => stack.includes(page));
    const hidden = open.some((page) => !page.over);
    return { className: styles.page, covered: open.length > 0, showsThrough: !hidden, "data-hidden": hidden };
  };
  const leaving = (page: Page) => ({
    covered: true,
    showsThrough: false,
    "data-leaving": true,
    onAnimationEnd: ({ target, currentTarget }: AnimationEvent) => {
      // The end of an animation bubbles up from elements inside the page too, and those must not
      // remove it.
      if (target === currentTarget) draw((last) => last.filter((one) => one !== page));
    },
  });
  const onFault = (error: unknown) => showFailure(here, "react", error);
  return (
    <>
      <Reach {...under(drawn)}>
        <FaultBoundary onFault={onFault} instead={tryAgain}>
          {children}
        </FaultBoundary>
      </Reach>
      {drawn.map((page, index) => {
        const { id, over, isPublic, frame, View, props, close, leave } = page;
        // The leaving values come last, so they win over `covered` and `showsThrough` from what
        // lies above.
        const place = { ...under(drawn.slice(index + 1)), ...(!stack.includes(page) && leaving(page)) };
        // A page that can't be drawn is reported and closed, whereas the screen below has nothing
        // to fall back to and offers another try.
        const giveUp = (error: unknown) => {
          onFault(error);
          close();
        };
        return (
          <Reach key={id} isPage data-over={over} {...place}>
            <FaultBoundary onFault={giveUp}>
              <PlaceScope leave={leave} isPublic={isPublic}>
                {frame(<View {...props} close={close} />, leave)}
              </PlaceScope>
            </FaultBoundary>
          </Reach>
        );
      })}
    </>
  );
}

const tryAgain = (again: () => void) => (
  <div className={styles.fault}>
    <VelmuraButton label="Try again" onPressed={again} />
  </div>
);
