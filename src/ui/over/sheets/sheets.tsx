import type { VirtualElement } from "@floating-ui/dom";
import type { ComponentType, ReactNode } from "react";
import type { PageProps } from "#core/pages.ts";
import type { Words } from "../../language/lang.ts";
import { scrollable } from "../../scrollable.ts";
import { Text, worded } from "../../text/text.tsx";
import { useWideWindow } from "../../two-pane.tsx";
import type { Place } from "../place.ts";
import { lastPress } from "../popups/last-press.tsx";
import { SheetCloseButton } from "./corner-close.tsx";
import { SheetFrame, type SheetFrameProps } from "./sheet-frames.tsx";
import styles from "./sheets.module.css";

interface SheetOptions {
  /** For things to choose from: in a wide window it lies where the user has pressed. */
  menu?: boolean;
  /** Where that was. Whoever waits before a menu opens asks `lastPress` first, as the user may go on elsewhere. */
  at?: VirtualElement | undefined;
  /** Also closes with a tap beside it, or a pull downwards. */
  isDismissible?: boolean;
  /** What a screen reader calls it when it has no heading. */
  name?: string | undefined;
}

/**
 * Opens a sheet with nothing in it but this view, and gives what the view closes it with. It is as high as what is in
 * it, and scrolls what is higher than the window, but for a view that has a scrolling part of its own.
 */
export function showVelmuraModal<Props extends object, Answer = void>(
  here: Place,
  View: ComponentType<Props & PageProps<Answer>>,
  props: Props,
  { menu = false, at, isDismissible = true, name }: SheetOptions = {},
): Promise<Answer | undefined> {
  return openSheet(here, View, props, { menu, at, isDismissible, name, cornerClose: isDismissible });
}

/** Opens a sheet with a title above the view, and a close button in any case. Gives what the view closes it with. */
export function showVelmuraSheet<Props extends object, Answer = void>(
  here: Place,
  View: ComponentType<Props & PageProps<Answer>>,
  props: Props,
  { title, menu = false, at, isDismissible = true, name }: SheetOptions & { title?: Words } = {},
): Promise<Answer | undefined> {
  return openSheet(here, View, props, { menu, at, isDismissible, name, cornerClose: true }, (content) => (
    <VelmuraSheet title={title}>{content}</VelmuraSheet>
  ));
}

function openSheet<Props extends object, Answer>(
  { app, area, inSheet: nested, layer, isPublic }: Place,
  View: ComponentType<Props & PageProps<Answer>>,
  props: Props,
  {
    at = lastPress(),
    isDismissible,
    ...look
  }: Pick<SheetFrameProps, "at" | "cornerClose" | "menu" | "name"> & { isDismissible: boolean },
  around = (content: ReactNode) => content,
): Promise<Answer | undefined> {
  // Those of the public side stand in the middle.
  const anchor = look.menu && !isPublic && area === undefined ? at : undefined;
  const frame = (page: ReactNode, close: () => void) => (
    <SheetFrame {...look} at={anchor} nested={nested} dismiss={isDismissible ? close : undefined}>
      {around(page)}
    </SheetFrame>
  );
  return app.pages.open(View, props, { layer, isPublic, over: true, frame }).answer;
}

/** Opens a page of the settings above the one where its row stands. */
export function openSettingsPage<Props extends object, Answer = void>(
  { app, layer }: Place,
  View: ComponentType<Props & PageProps<Answer>>,
  props: Props,
): Promise<Answer | undefined> {
  return app.pages.open(View, props, { layer }).answer;
}

function VelmuraSheet({ title, children }: { title: Words | undefined; children: ReactNode }) {
  return (
    <div className={styles.titled}>
      <SheetGrabber />
      <div className={styles.title}>
        {title !== undefined && <Text {...worded(title)} as="h2" maxLines={3} />}
        <SheetCloseButton />
      </div>
      <div ref={scrollable} className={styles.content} data-scrolls>
        {children}
      </div>
    </div>
  );
}

/** Shows that a sheet can be pulled down, which a popup can't. */
export function SheetGrabber() {
  return !useWideWindow() && <span className={styles.grabber} />;
}

/** The top of a page that is looked at like a sheet. */
export function SheetTitleBar({ title, close }: { title?: ReactNode; close?: () => void }) {
  return (
    <div className={styles.bar}>
      <div>{title}</div>
      <SheetCloseButton close={close} />
    </div>
  );
}
