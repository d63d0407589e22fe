test3.tell('early');
