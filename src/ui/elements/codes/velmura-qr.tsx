/*
 * Draws a text as a QR code on a canvas, in a layout effect that runs again when the text, size,
 * colour or log changes. The painter works in device pixels and returns its cell count, from which
 * the white margin is derived in CSS pixels. An error on the way is logged, and the canvas stays.
 */
import { useLayoutEffect, useRef } from "react";
import { logError } from "#platform/log-error.ts";
import { useAppState } from "../../app-scope.tsx";
import { useLang } from "../../language/lang-scope.tsx";
import { black, type Colour } from "../../theme/colour.ts";
import { paintVelmuraQr } from "./qr-code.ts";
import styles from "./velmura-qr.module.css";

interface VelmuraQrProps {
  data: string;
  /** The width of the code. The white around it comes on top. */
  size: number;
  color?: Colour;
  testId?: string;
}

/** A code for the cameras of other devices. */
export function VelmuraQr({ data, size, color = black, testId }: VelmuraQrProps) {
  const { log } = useAppState().program.platform;
  const lang = useLang();
  const canvas = useRef<HTMLCanvasElement>(null);
  useLayoutEffect(() => {
    const pen = canvas.current?.getContext("2d");
    if (!pen) return;
    const width = Math.round(size * devicePixelRatio);
    // Setting the dimensions empties a canvas and resets its pen, so this has to come before the
    // painting.
    Object.assign(pen.canvas, { width, height: width });
    try {
      const cells = paintVelmuraQr(pen, width, data, color);
      // With a size of 210 and 21 cells, the margin is 40 and the whole width 290.
      const margin = (4 * size) / cells;
      Object.assign(pen.canvas.style, { padding: `${margin}px`, width: `${size + 2 * margin}px` });
    } catch (error) {
      logError(log, "qr_code", error);
    }
  }, [data, size, color, log]);
  return (
    <canvas
      ref={canvas}
      className={styles.code}
      style={{ width: size }}
      role="img"
      aria-label={lang.tx("QR code")}
      data-testid={testId}
    />
  );
}
