/*
 * Checks which encoded characters readableAddress turns into letters and which it leaves as they
 * are, such as blanks, reserved signs and bytes that are not UTF-8.
 */
import { expect, test } from "vitest";
import { readableAddress } from "./readable-address";

test.each([
  ["http://a.example/%E9%A1%B5%E9%9D%A2.html?q=%E8%AE%A2%E5%8D%95#%E6%9C%AB", "http://a.example/页面.html?q=订单#末"],
  ["http://a.example/%C3%A9t%C3%A9/%F0%A0%AE%B7", "http://a.example/été/𠮷"],
  ["http://a.example/a%20b%2Fc%3F", "http://a.example/a%20b%2Fc%3F"],
  ["http://a.example/%E3%80%80%E2%80%AE%E9%A1%B5", "http://a.example/%E3%80%80%E2%80%AE页"],
  ["http://a.example/%E3%85%A4a", "http://a.example/%E3%85%A4a"],
  ["http://a.example/%C4%E3%BA%C3", "http://a.example/%C4%E3%BA%C3"],
  ["http://a.example/100%", "http://a.example/100%"],
])("the address %s reads %s", (url, readable) => {
  expect(readableAddress(url)).toBe(readable);
  // Parsing encodes the letters again, so equal hrefs prove that the readable form still leads to
  // the same address.
  expect(new URL(readable).href).toBe(new URL(url).href);
});
