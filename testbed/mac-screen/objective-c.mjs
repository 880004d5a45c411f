import { createContext, Script } from 'node:vm';

/**
 * The bridge of JavaScript for Automation to the system's objects, with classes of JavaScript behind it. It forgives
 * less than the real one: whatever isn't declared in the class, down to the type of an argument, is an error.
 *
 * A class declares its methods in `static methods`, by their names in Objective-C: `+` belongs to the class, `-` to
 * its objects. The value lists the type of the result, then those of the arguments; the method itself bears the name
 * that scripts use. `static framework` names what a script has to import first.
 */

/** Thrown where the real system would wait in its main loop and never come back. */
export class MainLoop extends Error {}

const TARGET = Symbol('target');

/** "addObserver:selector:" is called addObserverSelector. */
export const scriptName = (selector) =>
  selector.replace(/:(\w?)/g, (_colon, next) => next.toUpperCase()).replace(/^[+-]/, '');
const countArguments = (selector) => selector.split(':').length - 1;

/** What stands for nil. */
const NIL = {};

export class Bridge {
  imported = new Set(['Foundation']);
  objects = new Map();

  constructor(classes, values) {
    this.classes = new Map(classes.map((one) => [one.name, one]));
    this.values = values;
  }

  run(text, args) {
    const dollar = new Proxy((value) => this.wrap(value === undefined ? NIL : value), {
      get: (_function, name) => this.global(name),
    });
    const context = createContext({
      $: dollar,
      ObjC: {
        import: (name) => void this.imported.add(name),
        registerSubclass: (spec) => this.register(spec),
      },
      Application: { currentApplication: () => this.values.currentApplication },
    });
    new Script(text, { filename: 'script' }).runInContext(context);
    return context.run?.(args);
  }

  global(name) {
    const constant = this.values.constants[name];
    const entry = this.classes.get(name) ?? constant;
    if (entry === undefined) throw new TypeError(`$.${name} doesn't exist`);
    const { framework } = entry;
    if (framework && !this.imported.has(framework)) throw new TypeError(`$.${name} needs ${framework}`);
    return constant ? constant.value : this.wrap(entry);
  }

  /** An object as scripts see it. Texts, numbers and lists become objects too. */
  wrap(target) {
    if (target === null || target === undefined) throw new TypeError('nil is written $()');
    if (target[TARGET]) return target;
    const isObject = typeof target === 'object' || typeof target === 'function';
    const known = isObject && this.objects.get(target);
    if (known) return known;
    // Like the real ones, it calls itself a function.
    const wrapped = new Proxy(() => undefined, {
      get: (_function, name) => this.read(target, name),
      set: (_function, name) => {
        throw new TypeError(`${String(name)} is set by its method`);
      },
    });
    if (isObject) this.objects.set(target, wrapped);
    return wrapped;
  }

  read(target, name) {
    if (name === TARGET) return { target };
    if (name === 'isNil') return () => target === NIL;
    if (name === 'js') return this.unwrap(target);
    if (target === NIL) throw new TypeError(`${String(name)} of nil`);
    const [selector, [result, ...parameters]] = this.find(target, name);
    const call = (...args) => {
      if (args.length !== parameters.length) throw new TypeError(`${selector} got ${args.length} arguments`);
      const values = args.map((value, index) => this.toSystem(value, parameters[index], selector));
      return this.toScript(receiver[scriptName(selector)](...values), result);
    };
    const receiver = typeof target === 'string' ? this.values.textMethods(target) : target;
    // Without arguments, reading is calling.
    return parameters.length === 0 ? call() : call;
  }

  find(target, name) {
    const isClass = typeof target === 'function';
    const type = isClass
      ? target
      : typeof target === 'string'
        ? this.classes.get('NSString')
        : target.constructor;
    for (let one = type; one?.methods; one = Object.getPrototypeOf(one)) {
      for (const [selector, types] of Object.entries(one.methods)) {
        if (selector.startsWith(isClass ? '+' : '-') && scriptName(selector) === name)
          return [selector, types];
      }
    }
    throw new TypeError(`${type?.name ?? typeof target} has no method ${String(name)}`);
  }

  unwrap(target) {
    if (target === NIL) return undefined;
    return Array.isArray(target) ? target.map((one) => this.wrap(one)) : target;
  }

  toSystem(value, type, selector) {
    const fail = () => {
      throw new TypeError(`${selector} wants ${type}, not ${String(value?.[TARGET] ? 'an object' : value)}`);
    };
    switch (type) {
      case 'id': {
        if (value === null || value === undefined) return fail();
        const target = value[TARGET] ? value[TARGET].target : value;
        return target === NIL ? null : target;
      }
      case 'SEL':
        return typeof value === 'string' && /^\w+:$/.test(value) ? value : fail();
      case 'bool':
        return typeof value === 'boolean' ? value : fail();
      case 'integer':
        return Number.isInteger(value) ? value : fail();
      case 'double':
        return typeof value === 'number' ? value : fail();
      default:
        return value?.struct === type ? value : fail();
    }
  }

  toScript(value, type) {
    if (type === 'void') return undefined;
    // Scripts can't rely on getting a number.
    if (type === 'integer') return String(value);
    if (type === 'bool') return value;
    return this.wrap(value === null || value === undefined ? NIL : value);
  }

  register({ name, superclass, methods, ...others }) {
    if (superclass !== 'NSObject' || Object.keys(others).length > 0)
      throw new TypeError('Unknown kind of class');
    const Base = this.classes.get('NSObject');
    const bridge = this;
    const Registered = class extends Base {
      /** The system calls a method, if there is one. */
      receive(selector, ...args) {
        const found = methods[selector];
        if (!found) return undefined;
        const [result, parameters] = found.types;
        const values = args.map((value, index) => bridge.toScript(value, parameters[index]));
        const answer = found.implementation(...values);
        return result === 'void' ? undefined : bridge.toSystem(answer, result, selector);
      }

      answersTo(selector) {
        return selector in methods;
      }
    };
    Object.defineProperty(Registered, 'name', { value: name });
    for (const [selector, { types, implementation }] of Object.entries(methods)) {
      const [result, parameters] = types;
      const isKnown = (type) => ['void', 'id', 'bool', 'int', 'double'].includes(type);
      if (countArguments(selector) !== parameters.length || ![result, ...parameters].every(isKnown)) {
        throw new TypeError(`The types of ${selector} don't fit it`);
      }
      if (typeof implementation !== 'function') throw new TypeError(`${selector} does nothing`);
    }
    this.classes.set(name, Registered);
  }
}
