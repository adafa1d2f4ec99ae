import type { ComponentType, ReactNode } from "react";
import type { PageProps } from "#core/pages.ts";
import type { Place } from "#ui/over/place.ts";
import styles from "./routes.module.css";

/**
 * Opens a page of the public side. It covers the tab that the user is in, and stays there while they look at another; from
 * a sheet it opens above everything.
 */
export function echoesRoute<Props extends object, Answer = void>(
  { app, layer, area }: Place,
  View: ComponentType<Props & PageProps<Answer>>,
  props: Props,
): Promise<Answer | undefined> {
  return app.pages.open(View, props, { layer, area, isPublic: true, frame: column }).answer;
}

/** Opens a page on which the user writes something or makes it. */
export function echoesFormRoute<Props extends object, Answer = void>(
  { app, layer, area }: Place,
  View: ComponentType<Props & PageProps<Answer>>,
  props: Props,
): Promise<Answer | undefined> {
  return app.pages.open(View, props, { layer, area, isPublic: true, isForm: true, frame: column }).answer;
}

/** For pages that both sides have: each opens them in its own way. */
export function echoesAwareRoute<Props extends object, Answer = void>(
  here: Place,
  View: ComponentType<Props & PageProps<Answer>>,
  props: Props,
): Promise<Answer | undefined> {
  if (here.isPublic) return echoesRoute(here, View, props);
  return here.app.pages.open(View, props, { layer: here.layer, frame: column }).answer;
}

/** Opens what wants the whole window, such as a picture. */
export function echoesFadeRoute<Props extends object, Answer = void>(
  { app, layer }: Place,
  View: ComponentType<Props & PageProps<Answer>>,
  props: Props,
): Promise<Answer | undefined> {
  return app.pages.open(View, props, { layer, isPublic: true }).answer;
}

/** Opens what wants the whole window and exists on both sides, the private and the public one. */
export function echoesAwareFadeRoute<Props extends object, Answer = void>(
  { app, isPublic, layer }: Place,
  View: ComponentType<Props & PageProps<Answer>>,
  props: Props,
): Promise<Answer | undefined> {
  return app.pages.open(View, props, { layer, isPublic }).answer;
}

/** In a wide window a page is no wider than can be read with ease. */
function column(page: ReactNode): ReactNode {
  return <div className={styles.column}>{page}</div>;
}
