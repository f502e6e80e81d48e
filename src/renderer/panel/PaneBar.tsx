// The bands above and below what a pane shows.
import type { ComponentProps } from "react";
import { classes } from "../ui";
import "./PaneBar.css";

export function PaneBar({ className, ...rest }: ComponentProps<"div">) {
  return <div className={classes("pane-bar", className)} {...rest} />;
}

export function PaneFoot({ className, ...rest }: ComponentProps<"footer">) {
  return <footer className={classes("pane-bar-foot", className)} {...rest} />;
}
