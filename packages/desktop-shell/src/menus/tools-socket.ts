// Runs in the developer tools' page: a stand-in for the socket over which they would reach the inspected page.

declare const shellToolsSend: (text: string) => void;

class ToolsSocket {
  onopen: (() => void) | undefined;
  onmessage: ((event: { data: string }) => void) | undefined;

  constructor() {
    Object.assign(globalThis, { shellToolsReceive: (data: string) => this.onmessage?.({ data }) });
    setTimeout(() => this.onopen?.());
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
