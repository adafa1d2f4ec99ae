import { useLayoutEffect, useRef } from "react";
import styles from "./painting.module.css";

export type Pen = CanvasRenderingContext2D;
export type Paint = (pen: Pen, width: number, height: number) => void;

/** Fills what it lies in, and is painted anew when that changes its size or `paint` is another one. */
export function Painting({ paint }: { paint: Paint }) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const painted = useRef(paint);
  useLayoutEffect(() => {
    painted.current = paint;
    if (canvas.current) repaint(canvas.current, paint);
  }, [paint]);
  useLayoutEffect(() => {
    const observer = new ResizeObserver(([entry]) => {
      repaint(entry?.target as HTMLCanvasElement, painted.current);
    });
    if (canvas.current) observer.observe(canvas.current);
    return () => observer.disconnect();
  }, []);
  // biome-ignore lint/a11y/noAriaHiddenOnFocusable: it is decoration, and takes no cursor
  return <canvas ref={canvas} className={styles.painting} aria-hidden="true" />;
}

function repaint(canvas: HTMLCanvasElement, paint: Paint): void {
  const { clientWidth, clientHeight } = canvas;
  const pen = canvas.getContext("2d");
  if (!pen) return;
  const width = Math.round(clientWidth * devicePixelRatio);
  const height = Math.round(clientHeight * devicePixelRatio);
  // Setting the size gives the canvas new memory, also when it stays the same.
  if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height });
  pen.setTransform(devicePixelRatio, 0, 0, devicePixelRatio, 0, 0);
  pen.clearRect(0, 0, clientWidth, clientHeight);
  paint(pen, clientWidth, clientHeight);
}
