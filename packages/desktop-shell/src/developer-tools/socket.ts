// Runs in the developer tools' page: a stand-in for the socket over which they would reach the inspected page.

declare const shellToolsSend: (text: string) => void;
declare const DevToolsAPI: { setUseSoftMenu?(soft: boolean): void } | undefined;

class ToolsSocket {
  onopen: (() => void) | undefined;
  onmessage: ((event: { data: string }) => void) | undefined;

  constructor() {
    Object.assign(globalThis, { shellToolsReceive: (data: string) => this.onmessage?.({ data }) });
    setTimeout(() => this.onopen?.());
    // The browser's own menus cannot be seen in a view. By now the tools listen to this.
    if (typeof DevToolsAPI === "object") DevToolsAPI.setUseSoftMenu?.(true);
  }

  send(text: string): void {
    shellToolsSend(text);
  }

  close(): void {
    this.onmessage = undefined;
  }
}

Object.assign(globalThis, { WebSocket: ToolsSocket });

export {};
