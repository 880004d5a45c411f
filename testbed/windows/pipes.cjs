const { Socket } = require('node:net');

/**
 * At the end of a pipe, Node.js waits in another thread until the other side has read all. Should the pipe close
 * meanwhile, as it may on Windows, Wine's own server crashes. Here it closes afterwards.
 */

const { _final: end, _destroy: close } = Socket.prototype;
const waiting = new Set();

Socket.prototype._final = function (onEnd) {
  // It comes here once more when it is connected.
  if (!this.connecting) waiting.add(this);
  end.call(this, (error) => {
    waiting.delete(this);
    onEnd(error);
    this.emit('all-read');
  });
};

Socket.prototype._destroy = function (error, onClose) {
  if (waiting.has(this)) this.once('all-read', () => close.call(this, error, onClose));
  else close.call(this, error, onClose);
};
